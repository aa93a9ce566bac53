// Files in memory.
#pragma once

#include "foundation/errors/error_chain.h"
#include "foundation/files/disk_file.h"
#include "platform/files/memory_file.h"

namespace varnock {

class CZMemoryFile : public CZFileImpl {
public:
    // If `growBy` is 0, the file keeps its size.
    explicit CZMemoryFile(std::uint32_t growBy = 1024) : file_(growBy) {}

    // Replaces the file's content; `detach` takes it out again.
    void attach(std::vector<BYTE> content, std::uint32_t growBy) { file_.attach(std::move(content), growBy); }
    std::vector<BYTE> detach() { return file_.detach(); }

    CFile& getFile() const override { return file_; }
    bool isOpen() const override { return true; }

private:
    mutable CMemFile file_;
};

// A file in a movable memory block, the form in which pictures are passed through the system.
class CZGlobalMemoryFile : public CZFileImpl {
public:
    void attach(GlobalBlockPtr block, bool canGrow) { file_.attach(std::move(block), canGrow); }
    // Returns none if nothing was written or attached.
    GlobalBlockPtr detach() { return file_.detach(); }

    CFile& getFile() const override { return file_; }
    bool isOpen() const override { return true; }

private:
    mutable CSharedFile file_;
};

// A `CZMemoryFile` or `CZGlobalMemoryFile` that refuses to grow beyond a length, since damaged data may
// expand without end.
template <class File>
class LengthLimited : public File {
public:
    explicit LengthLimited(std::uint32_t longest) : longest_(longest) {}

    ErrorNumber write(const void* buffer, std::uint32_t count) override {
        return std::uint64_t{this->getPosition()} + count <= longest_ ? File::write(buffer, count)
                                                                      : setError(errors::invalidRecord);
    }

private:
    std::uint32_t longest_;
};

}  // namespace varnock
