// Files in memory.
#pragma once

#include <span>
#include <vector>

#include "platform/files/file.h"
#include "platform/memory/global_blocks.h"

namespace varnock {

// Reads and writes bytes that a derived class stores.
class MemoryFile : public CFile {
public:
    std::uint32_t read(void* buffer, std::uint32_t count) override;
    void write(const void* buffer, std::uint32_t count) override;
    std::uint32_t seek(std::int64_t offset, Origin origin) override;
    std::uint32_t position() override { return position_; }
    std::uint32_t length() override { return static_cast<std::uint32_t>(content_.size()); }
    void setLength(std::uint32_t length) override;
    void flush() override {}
    void close() override {}
    void abort() noexcept override {}

protected:
    explicit MemoryFile(bool canGrow) : canGrow_(canGrow) {}
    // Changes the content's length, sets added bytes to zero and returns the content. Throws CMemoryException
    // or std::bad_alloc.
    virtual std::span<BYTE> resized(std::uint32_t length) = 0;
    // Replaces the content and moves to its beginning.
    void restart(std::span<BYTE> content, bool canGrow) noexcept;

private:
    void resize(std::uint64_t length);

    std::span<BYTE> content_;
    std::uint32_t position_ = 0;
    bool canGrow_;
};

class CMemFile : public MemoryFile {
    VARNOCK_RUNTIME_CLASS(CMemFile)

    // The file can't grow if `growBy` is 0. With any other value, it grows as needed.
    explicit CMemFile(std::uint32_t growBy = 1024) : MemoryFile(growBy != 0) {}

    // `attach` replaces the file's content. `detach` returns the content and leaves the file empty.
    void attach(std::vector<BYTE> content, std::uint32_t growBy);
    std::vector<BYTE> detach();

private:
    std::span<BYTE> resized(std::uint32_t length) override;

    std::vector<BYTE> bytes_;
};

// A file whose content is a GlobalBlock.
class CSharedFile : public MemoryFile {
    VARNOCK_RUNTIME_CLASS(CSharedFile)

    CSharedFile() : MemoryFile(true) {}

    void attach(GlobalBlockPtr block, bool canGrow);
    // Returns the block and leaves the file empty. None if nothing was written or attached.
    GlobalBlockPtr detach();

private:
    std::span<BYTE> resized(std::uint32_t length) override;

    GlobalBlockPtr block_;
};

}  // namespace varnock
