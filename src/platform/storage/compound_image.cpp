/*
 * Turns the sector numbers of a compound file into offsets in the file. `open` reads the header
 * and then the allocation table, which all later steps need to follow chains. `readDirectory` must
 * come before `locate`, because the first directory entry tells where the common stream of small
 * sectors is. `locate` follows a stream's chain in the table that fits its size, and the first
 * search for a short stream also loads the small table. Searches share the marks in `sectors_` and
 * `smallSectors_`, so each one uses up the sectors it passes.
 */
#include "platform/storage/compound_image.h"

#include <limits>

#include "platform/storage/disk_bytes.h"
#include "platform/storage/read_failures.h"

namespace varnock {

using namespace compound;

namespace {

// No chain reaches this size, so `follow` goes on until it finds `endOfChain`, and counts each
// sector in full.
constexpr std::uint64_t wholeChain = std::numeric_limits<std::uint64_t>::max();

}  // namespace

HRESULT CompoundImage::checkSignature(ILockBytes& file) {
    BYTE first[sizeof signature];
    ULONG count = 0;
    if (const HRESULT result = file.ReadAt(0, first, sizeof first, &count); failed(result)) return result;
    return count == sizeof first && std::memcmp(first, signature, sizeof first) == 0 ? S_OK : S_FALSE;
}

HRESULT CompoundImage::open(CountedPtr<ILockBytes> file, CountedPtr<CompoundImage>* out) {
    const CountedPtr<CompoundImage> image(new CompoundImage(std::move(file)));
    HRESULT result = image->readHeader();
    if (succeeded(result)) result = image->readTable();
    if (succeeded(result)) *out = image;
    return result;
}

HRESULT CompoundImage::readHeader() {
    if (const HRESULT result = file_->GetSize(&fileSize_); failed(result)) return result;
    if (fileSize_ < sizeof header_) return STG_E_INVALIDHEADER;
    if (const HRESULT result = readExactly(*file_, 0, &header_, sizeof header_); failed(result))
        return result;
    // Sectors thus have 512 or 4096 bytes, which table numbers and directory entries fill without
    // a rest. Small sectors must have 2^6 = 64 bytes, because `followSmall` counts with the
    // constant `smallSectorSize`.
    const bool known = header_.sectorShift == 9 || header_.sectorShift == 12;
    if (std::memcmp(header_.signature, signature, sizeof signature) != 0 || header_.byteOrder != 0xFFFE ||
        !known || header_.smallSectorShift != 6) {
        return STG_E_INVALIDHEADER;
    }
    sectorSize_ = 1u << header_.sectorShift;
    return S_OK;
}

// The header lists up to 109 sectors of the table, and a chain of list sectors has the others.
// With 512 bytes, a list has 127 numbers and then the number of the next list, so 300 table
// sectors are collected as 109 + 127 + 64.
HRESULT CompoundImage::collectTableSectors(std::vector<DWORD>& sectors) {
    const std::uint64_t inFile = fileSize_ / sectorSize_;
    // Limits the memory for the list and also the loop below. Each round adds at least one number,
    // so lists that lead back to themselves come to an end too.
    if (header_.tableSectors > inFile) return STG_E_INVALIDHEADER;
    const DWORD wanted = header_.tableSectors;
    sectors.assign(header_.tableSector, header_.tableSector + std::min(wanted, headerTableSectors));

    const DWORD perSector = sectorSize_ / sizeof(DWORD) - 1;
    std::vector<DWORD> more(perSector + 1);
    DWORD master = header_.firstMasterSector;
    while (sectors.size() < wanted) {
        // The header takes the place of one sector, so sector 0 begins at 512 or 4096. The sum has
        // 64 bits, so that the highest numbers don't wrap to 0.
        const std::uint64_t offset = (master + 1ull) * sectorSize_;
        if (master > lastRegularSector || offset + sectorSize_ > fileSize_) return STG_E_INVALIDHEADER;
        if (const HRESULT result = readExactly(*file_, offset, more.data(), sectorSize_); failed(result))
            return result;
        const DWORD count = std::min<DWORD>(perSector, wanted - static_cast<DWORD>(sectors.size()));
        sectors.insert(sectors.end(), more.begin(), more.begin() + count);
        master = more[perSector];
    }
    return S_OK;
}

HRESULT CompoundImage::readTable() {
    std::vector<DWORD> tableSectors;
    if (const HRESULT result = collectTableSectors(tableSectors); failed(result)) return result;

    Extents table;
    for (const DWORD sector : tableSectors) {
        const std::uint64_t offset = (sector + 1ull) * sectorSize_;
        if (offset + sectorSize_ > fileSize_) return STG_E_INVALIDHEADER;
        table.append(offset, sectorSize_);
    }
    sectors_.next.resize(table.length() / sizeof(DWORD));
    if (const HRESULT result = readAll(table, sectors_.next.data()); failed(result)) return result;
    // Ignores table entries beyond the end of the file, whose last sector may be incomplete.
    const std::uint64_t inFile = (fileSize_ + sectorSize_ - 1) / sectorSize_ - 1;
    // In a file of 1600 bytes with sectors of 512, `inFile` is 4 - 1 = 3: sector 2 counts,
    // although only 64 of its bytes exist.
    if (sectors_.next.size() > inFile) sectors_.next.resize(inFile);
    sectors_.used.resize(sectors_.next.size());
    return S_OK;
}

// Reads the parts one after another into the buffer, which must have room for `extents.length()`
// bytes. Bytes beyond the end of the file become zeros: of a sector at 1536 in a file of 1600
// bytes, 64 are read and 448 are cleared.
HRESULT CompoundImage::readAll(const Extents& extents, void* buffer) {
    auto* next = static_cast<BYTE*>(buffer);
    return extents.forRange(0, extents.length(), [&](std::uint64_t offset, std::uint64_t count) {
        const std::uint64_t there = std::min(count, fileSize_ - std::min(fileSize_, offset));
        const HRESULT result = readExactly(*file_, offset, next, there);
        std::memset(next + there, 0, count - there);
        next += count;
        return result;
    });
}

// With a definite size, a chain that ends too early is damaged, because `claim` refuses
// `endOfChain` like any number outside the table. A longer chain is accepted, and its remaining
// sectors stay unmarked. If the size is 0, `first` isn't looked at.
HRESULT CompoundImage::follow(DWORD first, std::uint64_t size, Extents& extents) {
    Extents found;
    DWORD sector = first;
    try {
        while (found.length() < size && (sector != endOfChain || size != wholeChain)) {
            if (!sectors_.claim(sector)) return STG_E_DAMAGED;
            found.append((sector + 1ull) * sectorSize_,
                         std::min<std::uint64_t>(sectorSize_, size - found.length()));
            sector = sectors_.next[sector];
        }
    } catch (const std::bad_alloc&) {
        // Only `append` can run out of memory here, and `sector` is already claimed by then, so it
        // is the last one to unmark.
        sectors_.giveBack(first, sector);
        throw;
    }
    // The caller's extents change only on success. `readSmallTable` relies on this when it takes
    // an empty length to mean that a chain is still to be found.
    extents = std::move(found);
    return S_OK;
}

// Claims the directory's sectors, so a second call fails after a successful one.
HRESULT CompoundImage::readDirectory(std::vector<DirectoryEntry>& entries) {
    Extents directory;
    if (failed(follow(header_.firstDirectorySector, wholeChain, directory)) || directory.length() == 0) {
        return STG_E_INVALIDHEADER;
    }
    entries.resize(directory.length() / sizeof(DirectoryEntry));
    if (const HRESULT result = readAll(directory, entries.data()); failed(result)) return result;
    smallStreamStart_ = entries[0].firstSector;
    smallStreamSize_ = sizeOf(entries[0]);
    return S_OK;
}

std::uint64_t CompoundImage::sizeOf(const DirectoryEntry& entry) const {
    // Ignores the upper half in version 3, where it may contain anything. Limits the result to the file's
    // size, because callers may allocate a buffer of this size.
    return std::min(fileSize_, header_.majorVersion == 3 ? entry.size[0] : joined(entry.size));
}

HRESULT CompoundImage::readSmallTable() {
    if (smallTableRead_) return S_OK;
    // Skips each chain that an earlier call found before it failed. This call is another attempt, and
    // `follow` fails if it reaches a sector a second time.
    if (smallTable_.length() == 0) {
        const HRESULT result = follow(header_.firstSmallTableSector, wholeChain, smallTable_);
        if (failed(result)) return result;
    }
    if (smallStream_.length() < smallStreamSize_) {
        const HRESULT result = follow(smallStreamStart_, smallStreamSize_, smallStream_);
        if (failed(result)) return result;
    }
    smallSectors_.next.resize(smallTable_.length() / sizeof(DWORD));
    if (const HRESULT result = readAll(smallTable_, smallSectors_.next.data()); failed(result)) return result;
    // A small stream of 200 bytes has 4 small sectors, the last with 8 bytes. Entries after these
    // are dropped.
    const std::uint64_t inStream = (smallStreamSize_ + smallSectorSize - 1) / smallSectorSize;
    if (smallSectors_.next.size() > inStream) smallSectors_.next.resize(inStream);
    smallSectors_.used.resize(smallSectors_.next.size());
    smallTableRead_ = true;
    return S_OK;
}

HRESULT CompoundImage::followSmall(DWORD first, std::uint64_t size, Extents& extents) {
    if (const HRESULT result = readSmallTable(); failed(result)) return result;
    Extents found;
    DWORD sector = first;
    try {
        while (found.length() < size) {
            if (!smallSectors_.claim(sector)) return STG_E_DAMAGED;
            // Small sectors are counted from the start of the small stream, without a header. If
            // that stream is in sectors 5 and 8 of 512 bytes, small sector 9 starts at 576, which
            // is 64 bytes into sector 8, at 4672 in the file.
            const std::uint64_t start = static_cast<std::uint64_t>(sector) * smallSectorSize;
            const std::uint64_t count = std::min<std::uint64_t>(smallSectorSize, size - found.length());
            // The last small sector may be incomplete, so its number can be valid while the bytes
            // that the stream needs from it are missing.
            if (start + count > smallStream_.length()) return STG_E_DAMAGED;
            smallStream_.forRange(start, count, [&](std::uint64_t offset, std::uint64_t length) {
                found.append(offset, length);
                return S_OK;
            });
            sector = smallSectors_.next[sector];
        }
    } catch (const std::bad_alloc&) {
        smallSectors_.giveBack(first, sector);
        throw;
    }
    extents = std::move(found);
    return S_OK;
}

// An empty stream counts as short. It gets no extents, but the call still fails if the small table
// can't be read.
HRESULT CompoundImage::locate(DWORD firstSector, std::uint64_t size, Extents& extents) {
    const HRESULT result = size < header_.smallStreamLimit ? followSmall(firstSector, size, extents)
                                                           : follow(firstSector, size, extents);
    if (failed(result)) return result;
    // The file's last sector may be incomplete. A stream may use the part that exists, but not
    // more. The sectors stay claimed even if this check fails.
    const auto isCut = [&](const Extent& part) { return part.offset + part.length > fileSize_; };
    return std::ranges::any_of(extents.parts(), isCut) ? STG_E_DAMAGED : S_OK;
}

}  // namespace varnock
