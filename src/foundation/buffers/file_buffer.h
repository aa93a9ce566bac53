// A buffer in front of any file.
#pragma once

#include "foundation/files/file_base.h"
#include "platform/memory/kept_blocks.h"

namespace varnock {

struct CZByteBuffer {
    // Replaces the block by a new one. With a size of 0, only frees the old one.
    ErrorNumber allocate(std::uint32_t size);
    void clear() noexcept { position = end = 0; }

    BYTE* next() noexcept { return block.data() + position; }
    std::uint32_t capacity() const noexcept { return static_cast<std::uint32_t>(block.size()); }
    std::uint32_t unread() const noexcept { return end - position; }
    std::uint32_t room() const noexcept { return capacity() - position; }

    KeptBytes block;
    std::uint32_t position = 0;
    std::uint32_t end = 0;  // the end of the bytes that hold data
};

// The file must outlive the buffer. The destructor writes the remaining bytes but ignores errors, so call
// `flush` first to get them.
class CZFileBuffer final : public CZFileBase {
public:
    static constexpr std::uint32_t defaultCapacity = 64512;

    // Starts at the file's current position. With a capacity of 0, reads and writes the file directly.
    explicit CZFileBuffer(CZFileBase* file, std::uint32_t capacity = defaultCapacity);
    ~CZFileBuffer() override;

    ErrorNumber setFile(CZFileBase* file);
    ErrorNumber allocate(std::uint32_t capacity);
    // Writes the changed bytes to the file. If there were any, the next read or write is at the end of the
    // buffered bytes, where the file's own position is then.
    ErrorNumber flush();
    // Fills the buffer with the file's bytes from `offset` on, as many as fit.
    ErrorNumber fillAt(std::uint32_t offset);
    // Copies the next `count` bytes to `destination`. Fails if there are fewer.
    ErrorNumber copyTo(CZFileBase& destination, std::uint32_t count);

    // For callers that copy small values themselves. These return a pointer to the next `count` bytes and
    // move the position past them; null if the buffer doesn't have them all.
    const BYTE* take(std::uint32_t count) noexcept {
        if (bytes_.unread() < count) return nullptr;
        const BYTE* start = bytes_.next();
        bytes_.position += count;
        return start;
    }
    BYTE* place(std::uint32_t count) noexcept {
        BYTE* const start = roomFor(count);
        if (start) advance(count);
        return start;
    }
    // For callers that know only the largest possible size of what they write: `roomFor` returns where to
    // write, and `advance` adds the bytes that were written.
    BYTE* roomFor(std::uint32_t count) noexcept { return bytes_.room() < count ? nullptr : bytes_.next(); }
    void advance(std::uint32_t count) noexcept {
        bytes_.position += count;
        if (bytes_.end < bytes_.position) bytes_.end = bytes_.position;
        dirty_ = true;
    }
    // Returns bytes that were written earlier, so that the caller can still change them; null if they have
    // left the buffer.
    BYTE* written(std::uint32_t position, std::uint32_t count) noexcept {
        if (position < offset_ || std::uint64_t{position} - offset_ + count > bytes_.end) return nullptr;
        dirty_ = true;
        return bytes_.block.data() + (position - offset_);
    }
    // Returns the largest count for which `take` succeeds.
    std::uint32_t buffered() const noexcept { return bytes_.unread(); }

    // At the end of the data, succeeds and sets `done` to 0.
    ErrorNumber read(void* buffer, std::uint32_t count, std::uint32_t& done) override;
    ErrorNumber write(const void* buffer, std::uint32_t count) override;
    // `close` and `abort` leave the file open.
    ErrorNumber close() override;
    void abort() override;
    // With Origin::end, the offset counts backwards.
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
    std::uint32_t offset_ = 0;  // the position of the buffer's first byte in the file
    bool dirty_ = false;
};

}  // namespace varnock
