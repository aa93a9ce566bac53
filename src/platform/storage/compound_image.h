// A compound file as it was found: its header, its allocation tables and its directory. Nothing in it is
// trusted: every number is checked, and a sector belongs to one chain only, which ends all cycles.
#pragma once

#include "platform/base/counted.h"
#include "platform/storage/compound_format.h"
#include "platform/storage/extents.h"
#include "platform/storage/storage.h"

namespace varnock {

class CompoundImage final : public Counted<CompoundImage> {
public:
    // STG_E_INVALIDHEADER for anything but a compound file.
    static HRESULT open(CountedPtr<ILockBytes> file, CountedPtr<CompoundImage>* out);
    // S_FALSE for a file that begins otherwise.
    static HRESULT checkSignature(ILockBytes& file);

    const CountedPtr<ILockBytes>& file() const noexcept { return file_; }
    HRESULT readDirectory(std::vector<compound::DirectoryEntry>& entries);
    // A stream's size as its entry gives it.
    std::uint64_t sizeOf(const compound::DirectoryEntry& entry) const;
    // Where a stream lies; each can be asked for again only after a failure of the machine.
    HRESULT locate(DWORD firstSector, std::uint64_t size, Extents& extents);

private:
    // One allocation table with a mark for each sector that a chain has used.
    struct Chains {
        std::vector<DWORD> next;
        std::vector<bool> used;

        bool claim(DWORD sector) {
            if (sector >= next.size() || used[sector]) return false;
            used[sector] = true;
            return true;
        }
        // For a chain that memory ran out for: it can be followed again. What lies behind `last` may be
        // another's.
        void giveBack(DWORD first, DWORD last) noexcept {
            for (; first != last; first = next[first]) used[first] = false;
            used[last] = false;
        }
    };

    explicit CompoundImage(CountedPtr<ILockBytes> file) : file_(std::move(file)) {}

    HRESULT readHeader();
    HRESULT collectTableSectors(std::vector<DWORD>& sectors);
    HRESULT readTable();
    HRESULT readSmallTable();
    // The whole chain when no size is given.
    HRESULT follow(DWORD first, std::uint64_t size, Extents& extents);
    HRESULT followSmall(DWORD first, std::uint64_t size, Extents& extents);
    HRESULT readAll(const Extents& extents, void* buffer);

    CountedPtr<ILockBytes> file_;
    std::uint64_t fileSize_ = 0;
    DWORD sectorSize_ = 512;
    compound::Header header_{};
    Chains sectors_;
    Chains smallSectors_;
    Extents smallTable_;
    Extents smallStream_;
    DWORD smallStreamStart_ = compound::endOfChain;
    std::uint64_t smallStreamSize_ = 0;
    bool smallTableRead_ = false;
};

}  // namespace varnock
