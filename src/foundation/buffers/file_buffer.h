// A buffer in front of any file.
#pragma once

#include "foundation/files/file_base.h"
#include "platform/memory/kept_blocks.h"

namespace varnock {

struct CZByteBuffer {
    // Drops the old block. A size of 0 leaves none.
    ErrorNumber allocate(std::uint32_t size);
    void clear() noexcept { position = end = 0; }

    BYTE* next() noexcept { return block.data() + position; }
    std::uint32_t capacity() const noexcept { return static_cast<std::uint32_t>(block.size()); }
    std::uint32_t unread() const noexcept { return end - position; }
    std::uint32_t room() const noexcept { return capacity() - position; }

    KeptBytes block;
    std::uint32_t position = 0;
    std::uint32_t end = 0;  // of the bytes that hold data
};

// The file must outlive the buffer, whose end writes what is left; `flush` tells whether that worked.
class CZFileBuffer final : public CZFileBase {
public:
    static constexpr std::uint32_t defaultCapacity = 64512;

    // Goes on at the file's position. With a capacity of 0 every transfer goes straight to the file.
    explicit CZFileBuffer(CZFileBase* file, std::uint32_t capacity = defaultCapacity);
    ~CZFileBuffer() override;

    ErrorNumber setFile(CZFileBase* file);
    ErrorNumber allocate(std::uint32_t capacity);
    // If there was something to write, the position is then at the end of the buffered bytes.
    ErrorNumber flush();
    // Makes the buffer hold the bytes from the offset on, as many as fit.
    ErrorNumber fillAt(std::uint32_t offset);
    // Copies all `count` bytes, or answers an error.
    ErrorNumber copyTo(CZFileBase& destination, std::uint32_t count);

    // For callers who move small values themselves: the place of the next `count` bytes, which counts as
    // read or written, or none when they don't all lie in the buffer.
    const BYTE* take(std::uint32_t count) noexcept {
        if (bytes_.unread() < count) return nullptr;
        const BYTE* place = bytes_.next();
        bytes_.position += count;
        return place;
    }
    BYTE* place(std::uint32_t count) noexcept {
        BYTE* const place = roomFor(count);
        if (place) advance(count);
        return place;
    }
    // The same in two steps, for those who know only how many bytes there can be at most.
    BYTE* roomFor(std::uint32_t count) noexcept { return bytes_.room() < count ? nullptr : bytes_.next(); }
    void advance(std::uint32_t count) noexcept {
        bytes_.position += count;
        if (bytes_.end < bytes_.position) bytes_.end = bytes_.position;
        dirty_ = true;
    }
    // Bytes that were written before, for a last change; none when they have left the buffer.
    BYTE* written(std::uint32_t position, std::uint32_t count) noexcept {
        if (position < offset_ || std::uint64_t{position} - offset_ + count > bytes_.end) return nullptr;
        dirty_ = true;
        return bytes_.block.data() + (position - offset_);
    }
    // What `take` would give at most.
    std::uint32_t buffered() const noexcept { return bytes_.unread(); }

    // At the end of the data: success and a count of 0.
    ErrorNumber read(void* buffer, std::uint32_t count, std::uint32_t& done) override;
    ErrorNumber write(const void* buffer, std::uint32_t count) override;
    // `close` and `abort` leave the file open.
    ErrorNumber close() override;
    void abort() override;
    // From the end, the offset counts backwards.
    ErrorNumber seek(std::int64_t offset, Origin origin, std::uint32_t& position) override;
    ErrorNumber seekToBegin() override;
    ErrorNumber seekToEnd(std::uint32_t& position) override;
    std::uint32_t getPosition() const override { return offset_ + bytes_.position; }
    std::uint32_t getLength() const override;
    ErrorNumber setLength(std::uint32_t length) override;
    bool lock() override;
    bool unlock() override;

private:
    ErrorNumber writeBack();
    ErrorNumber readFile(std::uint32_t offset, void* buffer, std::uint32_t count, std::uint32_t& done);
    ErrorNumber writeFile(std::uint32_t offset, const void* buffer, std::uint32_t count);

    CZFileBase* file_;
    CZByteBuffer bytes_;
    std::uint32_t offset_ = 0;  // of the buffer's first byte in the file
    bool dirty_ = false;
};

}  // namespace varnock
