// The next state of a compound file in the making: large streams go there as they are written, and a commit
// adds the rest and puts it in the old file's place.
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
    // All sectors from here on are free.
    DWORD endSector() const noexcept { return sectors_.end(); }
    // Must hold no data: some programs lock its bytes.
    DWORD reservedSector() const noexcept { return sectors_.reserved(); }

    // Adds room for at least so many bytes.
    HRESULT grow(Extents& extents, std::uint64_t count);
    void free(const std::vector<Extent>& parts) noexcept;
    // Gives back whole sectors behind the length.
    void trim(Extents& extents, std::uint64_t length) noexcept;

    // Sealed once it is the committed file: nothing in it changes any more.
    bool isSealed() const noexcept { return sealed_; }
    void seal() noexcept { sealed_ = true; }

private:
    ReplacementFile file_;
    CountedPtr<DiskBytes> bytes_;
    DWORD sectorSize_;
    SectorAllocator sectors_;
    bool sealed_ = false;
};

// Whoever can make a workspace when one is needed.
class WorkspaceSource {
public:
    virtual HRESULT workspace(Workspace** out) = 0;

protected:
    ~WorkspaceSource() = default;
};

}  // namespace varnock
