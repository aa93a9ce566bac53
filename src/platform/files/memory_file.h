// Files in memory.
#pragma once

#include <span>
#include <vector>

#include "platform/files/file.h"
#include "platform/memory/global_blocks.h"

namespace varnock {

// Reads and writes bytes that a derived class keeps.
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
    // The content at its new length, the added bytes zero; throws CMemoryException or std::bad_alloc.
    virtual std::span<BYTE> resized(std::uint32_t length) = 0;
    // Goes on at the beginning of other content.
    void restart(std::span<BYTE> content, bool canGrow) noexcept;

private:
    void resize(std::uint64_t length);

    std::span<BYTE> content_;
    std::uint32_t position_ = 0;
    bool canGrow_;
};

class CMemFile : public MemoryFile {
    VARNOCK_RUNTIME_CLASS(CMemFile)

    // With a growth step of 0 the file can't grow; otherwise it grows as it must.
    explicit CMemFile(std::uint32_t growBy = 1024) : MemoryFile(growBy != 0) {}

    // Lays the caller's content under the file, and takes it out again.
    void attach(std::vector<BYTE> content, std::uint32_t growBy);
    std::vector<BYTE> detach();

private:
    std::span<BYTE> resized(std::uint32_t length) override;

    std::vector<BYTE> bytes_;
};

// A file over a movable memory block.
class CSharedFile : public MemoryFile {
    VARNOCK_RUNTIME_CLASS(CSharedFile)

    CSharedFile() : MemoryFile(true) {}

    void attach(GlobalBlockPtr block, bool canGrow);
    // None when nothing was written or attached.
    GlobalBlockPtr detach();

private:
    std::span<BYTE> resized(std::uint32_t length) override;

    GlobalBlockPtr block_;
};

}  // namespace varnock
