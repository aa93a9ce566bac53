#include "platform/storage/workspace.h"

#include <fcntl.h>
#include <unistd.h>

#include <new>

#include "platform/storage/compound_format.h"

namespace varnock {

namespace {

// The start of a byte range that must contain no data, because some programs lock it in large files.
constexpr std::uint64_t lockedRange = 0x7FFFFF00;

// The size of the first page, which is left for the header and small tables, so that streams begin at page
// boundaries.
constexpr std::uint64_t firstPage = 4096;

}  // namespace

Workspace::Workspace(ReplacementFile file, DWORD sectorSize)
    : file_(std::move(file)),
      bytes_(new DiskBytes(::fcntl(file_.descriptor(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1))),
      sectorSize_(sectorSize),
      sectors_(static_cast<DWORD>(firstPage / sectorSize - 1),
               static_cast<DWORD>(lockedRange / sectorSize - 1)) {}

HRESULT Workspace::grow(Extents& extents, std::uint64_t count) {
    const std::uint64_t before = extents.length();
    std::uint64_t sectors = (count + sectorSize_ - 1) / sectorSize_;
    if (sectors > compound::lastRegularSector) return STG_E_MEDIUMFULL;
    while (sectors > 0) {
        DWORD after = compound::noEntry;
        if (!extents.parts().empty()) {
            const Extent& last = extents.parts().back();
            after = sectorAt(last.offset + last.length);
        }
        const SectorAllocator::Run run = sectors_.take(static_cast<DWORD>(sectors), after);
        if (run.count == 0) {
            free(extents.truncate(before));
            return STG_E_MEDIUMFULL;
        }
        extents.append((run.first + 1ull) * sectorSize_, static_cast<std::uint64_t>(run.count) * sectorSize_);
        sectors -= run.count;
    }
    return S_OK;
}

void Workspace::free(const std::vector<Extent>& parts) noexcept {
    if (sealed_) return;
    try {
        for (const Extent& part : parts) {
            sectors_.give({sectorAt(part.offset), static_cast<DWORD>(part.length / sectorSize_)});
        }
    } catch (const std::bad_alloc&) {
        // If there is no memory to record the free sectors, they stay unused until the next commit.
    }
}

void Workspace::trim(Extents& extents, std::uint64_t length) noexcept {
    free(extents.truncate((length + sectorSize_ - 1) / sectorSize_ * sectorSize_));
}

}  // namespace varnock
