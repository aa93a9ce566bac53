// An existing compound file: its header, allocation tables and directory. Trusts nothing in the file: checks
// every number, and lets a sector belong to one chain only, which ends all cycles.
#pragma once

#include "platform/base/counted.h"
#include "platform/storage/compound_format.h"
#include "platform/storage/extents.h"
#include "platform/storage/storage.h"

namespace varnock {

class CompoundImage final : public Counted<CompoundImage> {
public:
    // Returns STG_E_INVALIDHEADER if the file isn't a compound file.
    static HRESULT open(CountedPtr<ILockBytes> file, CountedPtr<CompoundImage>* out);
    // Returns S_FALSE if the file doesn't begin like a compound file.
    static HRESULT checkSignature(ILockBytes& file);

    const CountedPtr<ILockBytes>& file() const noexcept { return file_; }
    HRESULT readDirectory(std::vector<compound::DirectoryEntry>& entries);
    // Returns a stream's size according to its directory entry, limited to the file's size.
    std::uint64_t sizeOf(const compound::DirectoryEntry& entry) const;
    // Finds the parts of the file that contain a stream. Can succeed only once for each stream, because no
    // sector may belong to two streams.
    HRESULT locate(DWORD firstSector, std::uint64_t size, Extents& extents);

private:
    // An allocation table, with a mark for each sector that belongs to a chain already found.
    struct Chains {
        std::vector<DWORD> next;
        std::vector<bool> used;

        bool claim(DWORD sector) {
            if (sector >= next.size() || used[sector]) return false;
            used[sector] = true;
            return true;
        }
        // Unmarks a chain up to `last` after memory ran out, so that it can be followed again. The sectors
        // after `last` may belong to another chain.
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
    // Finds the first `size` bytes of a chain, or all of it if `size` is `wholeChain`.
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
