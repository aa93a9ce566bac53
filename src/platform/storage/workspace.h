// The next state of a compound file while it is made: large streams are written there at once, and a commit
// adds the rest and replaces the old file.
#pragma once

#include "platform/base/counted.h"
#include "platform/files/replacement_file.h"
#include "platform/storage/disk_bytes.h"
#include "platform/storage/extents.h"
#include "platform/storage/sector_allocator.h"

namespace varnock {

class Workspace final : public Counted<Workspace> {
public:
    Workspace(ReplacementFile file, DWORD sectorSize);

    DiskBytes& bytes() const noexcept { return *bytes_; }
    ReplacementFile& file() noexcept { return file_; }
    DWORD sectorSize() const noexcept { return sectorSize_; }
    DWORD sectorAt(std::uint64_t offset) const noexcept {
        return static_cast<DWORD>(offset / sectorSize_ - 1);
    }
    // Returns the start of the free sectors at the file's end.
    DWORD endSector() const noexcept { return sectors_.end(); }
    // Returns the sector that must contain no data, because some programs lock its bytes.
    DWORD reservedSector() const noexcept { return sectors_.reserved(); }

    // Adds space for at least `count` bytes.
    HRESULT grow(Extents& extents, std::uint64_t count);
    void free(const std::vector<Extent>& parts) noexcept;
    // Frees the whole sectors after the first `length` bytes.
    void trim(Extents& extents, std::uint64_t length) noexcept;

    // Whether this has become the committed file, which must not change.
    bool isSealed() const noexcept { return sealed_; }
    void seal() noexcept { sealed_ = true; }

private:
    ReplacementFile file_;
    CountedPtr<DiskBytes> bytes_;
    DWORD sectorSize_;
    SectorAllocator sectors_;
    bool sealed_ = false;
};

// An object that creates a workspace when one is first needed.
class WorkspaceSource {
public:
    virtual HRESULT workspace(Workspace** out) = 0;

protected:
    ~WorkspaceSource() = default;
};

}  // namespace varnock
