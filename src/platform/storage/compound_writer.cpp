/*
 * Writes a tree of elements as a complete compound file into the free space of `file_`. `write`
 * flattens the tree into `directory_`, with each entry's stream at the same index in `contents_`.
 * It then places long streams, short streams and the directory, and each step enters its chains in
 * `table_`. The allocation table comes after them because it must cover all sectors, and the
 * header is written last because it points to everything else. After a successful `write`, `adopt`
 * can tell the streams their new places.
 */
#include "platform/storage/compound_writer.h"

#include <bit>
#include <cassert>

namespace varnock {

using namespace compound;

namespace {

// The unit needn't be a power of two: `writeTable` also uses 127 and 1023. A value of 0 stays 0.
constexpr std::uint64_t roundUp(std::uint64_t value, std::uint64_t unit) {
    return (value + unit - 1) / unit * unit;
}

// Empty streams are neither short nor long. Both passes skip them, and they keep the `endOfChain`
// from `makeEntry`.
bool isShort(const StreamContent* content) {
    return content && content->size() > 0 && content->size() < smallStreamLimit;
}

// Links can't be 0 by default, because 0 is the index of the root entry.
DirectoryEntry unusedEntry() {
    DirectoryEntry entry{};
    entry.left = entry.right = entry.child = noEntry;
    return entry;
}

DirectoryEntry makeEntry(TextView name, EntryKind kind, const Element& element) {
    DirectoryEntry entry = unusedEntry();
    // Copies at most 31 characters into an array of zeros, so a terminating zero always remains.
    // The size in bytes counts it: "Root Entry" has (10 + 1) * 2 = 22.
    const std::size_t length = name.copy(entry.name, maxNameLength);
    entry.nameBytes = static_cast<WORD>((length + 1) * sizeof(char16_t));
    entry.kind = kind;
    entry.colour = Colour::black;
    entry.classId = element.classId;
    entry.stateBits = element.stateBits;
    split(element.created, entry.created);
    split(element.modified, entry.modified);
    if (element.content) split(element.content->size(), entry.size);
    entry.firstSector = kind == EntryKind::storage ? 0 : endOfChain;
    return entry;
}

}  // namespace

// Gives back the space that was taken for this state, whether `write` succeeded or not. Places
// that came from `placeIn` aren't in `taken_` and so aren't freed here.
CompoundWriter::~CompoundWriter() {
    for (const Extents& extents : taken_) file_.free(extents.parts());
}

HRESULT CompoundWriter::write(const Element& root) {
    // The root must be entry 0, because `placeShortStreams` stores the place of the common small
    // stream there.
    directory_.push_back(makeEntry(u"Root Entry", EntryKind::root, root));
    contents_.push_back(nullptr);
    list(root, 0);

    // Stays like this if there are no short streams, because `placeShortStreams` then returns
    // early.
    header_.firstSmallTableSector = endOfChain;
    if (const HRESULT result = placeLongStreams(); failed(result)) return result;
    if (const HRESULT result = placeShortStreams(); failed(result)) return result;

    // Fills the last sector, which `place` requires: with 4 entries in a sector, 6 become 8. This
    // must wait until both passes over the streams are done, because they use each index of
    // `directory_` in `contents_` too, which doesn't grow here.
    directory_.resize(roundUp(directory_.size(), file_.sectorSize() / sizeof(DirectoryEntry)), unusedEntry());
    const std::uint64_t size = directory_.size() * sizeof(DirectoryEntry);
    if (const HRESULT result = place(directory_.data(), size, &header_.firstDirectorySector);
        failed(result)) {
        return result;
    }
    return writeTable();
}

// Appends all children before it descends into any of them, because `link` needs siblings at
// consecutive indexes. They must already be in the directory's order, since `link` compares no
// names. The parent is passed as an index because `directory_` may move when it grows.
void CompoundWriter::list(const Element& storage, DWORD entry) {
    const auto first = static_cast<DWORD>(directory_.size());
    for (const auto& [name, child] : storage.children) {
        directory_.push_back(
            makeEntry(name, child->isStorage() ? EntryKind::storage : EntryKind::stream, *child));
        contents_.push_back(child->content.get());
    }
    const auto count = static_cast<DWORD>(storage.children.size());
    // The last argument is the number of complete levels: 2 for 5 children, as bit_width(6) is 3,
    // and 3 for 7 children, whose tree has no red entries.
    directory_[entry].child = link(first, count, 0, std::bit_width(count + 1) - 1);
    DWORD next = first;
    for (const auto& [name, child] : storage.children) {
        if (child->isStorage()) list(*child, next);
        ++next;
    }
}

// Links sorted entries as a balanced red-black tree and returns its root, the middle entry. Only the entries
// of an incomplete last level are red, because every path must have the same number of black entries.
DWORD CompoundWriter::link(DWORD first, DWORD count, int level, int fullLevels) {
    if (count == 0) return noEntry;
    const DWORD before = count / 2;
    const DWORD middle = first + before;
    // With 5 entries from index 10, the root is 12 and its children are 11 and 14, all black.
    // Entries 10 and 13 are on level 2, which is incomplete, and become red.
    directory_[middle].colour = level >= fullLevels ? Colour::red : Colour::black;
    directory_[middle].left = link(first, before, level + 1, fullLevels);
    directory_[middle].right = link(middle + 1, count - before - 1, level + 1, fullLevels);
    return middle;
}

HRESULT CompoundWriter::placeLongStreams() {
    for (std::size_t index = 0; index < directory_.size(); ++index) {
        StreamContent* const content = contents_[index];
        if (!content || content->size() < smallStreamLimit) continue;
        // If the stream has a place in `file_`, that place is chained as it is and no bytes are
        // copied.
        const Extents* extents = content->placeIn(file_);
        if (!extents) {
            // The extents join `taken_` before they are filled, so that the destructor also frees
            // what a failed copy has taken.
            Extents& copy = taken_.emplace_back();
            if (const HRESULT result = content->copyTo(file_, copy); failed(result)) return result;
            extents = &copy;
        }
        directory_[index].firstSector = chain(*extents);
        longStreams_.push_back({content, *extents});
    }
    return S_OK;
}

// Packs all short streams into one common stream, which belongs to the root entry, and writes a
// second table that chains its small sectors. Each stream takes whole small sectors: streams of
// 100 and 64 bytes need 128 + 64 = 192.
HRESULT CompoundWriter::placeShortStreams() {
    std::uint64_t total = 0;
    for (const StreamContent* content : contents_) {
        if (isShort(content)) total += roundUp(content->size(), smallSectorSize);
    }
    if (total == 0) return S_OK;

    Extents& target = taken_.emplace_back();
    if (const HRESULT result = file_.grow(target, total); failed(result)) return result;
    std::vector<DWORD> shortTable;
    if (const HRESULT result = writeShortStreams(target, shortTable); failed(result)) return result;
    directory_[0].firstSector = chain(target);
    split(total, directory_[0].size);

    // The table must fill whole sectors for `place`. With 512 bytes, 3 numbers are extended to
    // 128.
    shortTable.resize(roundUp(shortTable.size(), file_.sectorSize() / sizeof(DWORD)), freeSector);
    const std::uint64_t size = shortTable.size() * sizeof(DWORD);
    header_.smallTableSectors = static_cast<DWORD>(size / file_.sectorSize());
    return place(shortTable.data(), size, &header_.firstSmallTableSector);
}

// Collects streams in a buffer to save small writes. `written` bytes are already in the file, and
// the buffer continues from there. Both are multiples of 64, so together they always match the
// number of entries in `shortTable`.
HRESULT CompoundWriter::writeShortStreams(const Extents& target, std::vector<DWORD>& shortTable) {
    std::vector<BYTE> buffer;
    std::uint64_t written = 0;
    for (std::size_t index = 0; index < directory_.size(); ++index) {
        StreamContent* const content = contents_[index];
        if (!isShort(content)) continue;
        const auto size = static_cast<ULONG>(content->size());
        const std::uint64_t start = written + buffer.size();
        // The new bytes are zeros, so the rest of a stream's last small sector is cleared.
        buffer.resize(buffer.size() + roundUp(size, smallSectorSize));
        ULONG done = 0;
        const HRESULT read = content->read(0, buffer.data() + (start - written), size, &done);
        if (failed(read)) return read;

        auto sector = static_cast<DWORD>(shortTable.size());
        directory_[index].firstSector = sector;
        // A stream of 150 bytes that starts at small sector 4 adds 5, 6 and `endOfChain`, which
        // are the entries of sectors 4, 5 and 6.
        for (ULONG left = size; left > smallSectorSize; left -= smallSectorSize)
            shortTable.push_back(++sector);
        shortTable.push_back(endOfChain);

        // Records where the stream's own bytes are, without the padding, for `adopt`.
        Extents& extents = shortStreams_.emplace_back(Place{content, {}}).extents;
        target.forRange(start, size, [&](std::uint64_t offset, std::uint64_t length) {
            extents.append(offset, length);
            return S_OK;
        });
        if (constexpr std::size_t enough = 1 << 18; buffer.size() >= enough) {
            if (const HRESULT result = write(buffer.data(), target, written, buffer.size()); failed(result)) {
                return result;
            }
            written += buffer.size();
            buffer.clear();
        }
    }
    return write(buffer.data(), target, written, buffer.size());
}

HRESULT CompoundWriter::writeTable() {
    // Adds sectors until the allocation table has an entry for every sector, including its own sectors and
    // those of `master`, which lists the table's sectors.
    Extents table;
    Extents master;
    const std::uint64_t sectorSize = file_.sectorSize();
    const std::uint64_t perSector = sectorSize / sizeof(DWORD);
    const auto growTo = [&](Extents& extents, std::uint64_t sectors) {
        return file_.grow(extents, sectors * sectorSize - extents.length());
    };
    HRESULT result = S_OK;
    for (bool growing = true; growing && succeeded(result);) {
        // The table's own sectors can make it too short. If 128 sectors of 512 bytes exist, one
        // table sector suffices at first, but as sector 129 it needs a second one. The next round
        // finds 130 sectors, for which two are enough, and the loop ends.
        const std::uint64_t wanted = roundUp(file_.endSector(), perSector) / perSector;
        const std::uint64_t unlisted = wanted > headerTableSectors ? wanted - headerTableSectors : 0;
        // Each list sector gives up one number for the link to the next: 240 table sectors leave
        // 131 for the lists, which takes 2 lists of 127.
        const std::uint64_t lists = roundUp(unlisted, perSector - 1) / (perSector - 1);
        growing = table.length() < wanted * sectorSize || master.length() < lists * sectorSize;
        if (table.length() < wanted * sectorSize) result = growTo(table, wanted);
        if (succeeded(result) && master.length() < lists * sectorSize) result = growTo(master, lists);
    }
    // Comes before the check of `result`, so that the destructor frees these sectors after a
    // failure too.
    taken_.push_back(table);
    taken_.push_back(master);
    if (failed(result)) return result;

    // The table now covers every sector, which `mark` needs because it doesn't resize. Sectors
    // that no chain has entered stay free.
    table_.resize(table.length() / sizeof(DWORD), freeSector);
    mark(table, tableSector);
    mark(master, masterTableSector);
    // No stream uses the reserved sector, so it becomes a chain of one sector. Otherwise its entry
    // would call it free.
    if (file_.reservedSector() < file_.endSector()) table_[file_.reservedSector()] = endOfChain;
    if (result = write(table_.data(), table, 0, table.length()); failed(result)) return result;
    return writeHeader(table, master);
}

HRESULT CompoundWriter::writeHeader(const Extents& table, const Extents& master) {
    const std::uint64_t sectorSize = file_.sectorSize();
    const auto sectorsOf = [&](const Extents& extents) {
        std::vector<DWORD> sectors;
        for (const Extent& part : extents.parts()) {
            for (std::uint64_t offset = 0; offset < part.length; offset += sectorSize) {
                sectors.push_back(file_.sectorAt(part.offset + offset));
            }
        }
        return sectors;
    };
    const std::vector<DWORD> tableSectors = sectorsOf(table);
    const std::vector<DWORD> masterSectors = sectorsOf(master);

    std::memcpy(header_.signature, signature, sizeof signature);
    header_.minorVersion = 0x3E;
    header_.majorVersion = sectorSize == 512 ? 3 : 4;
    header_.byteOrder = 0xFFFE;
    header_.sectorShift = static_cast<WORD>(std::countr_zero(sectorSize));
    header_.smallSectorShift = 6;
    if (sectorSize != 512) {
        header_.directorySectors =
            static_cast<DWORD>(directory_.size() * sizeof(DirectoryEntry) / sectorSize);
    }
    header_.tableSectors = static_cast<DWORD>(tableSectors.size());
    header_.smallStreamLimit = smallStreamLimit;
    header_.firstMasterSector = masterSectors.empty() ? endOfChain : masterSectors.front();
    header_.masterSectors = static_cast<DWORD>(masterSectors.size());
    std::fill(std::begin(header_.tableSector), std::end(header_.tableSector), freeSector);
    const std::size_t inHeader = std::min<std::size_t>(tableSectors.size(), headerTableSectors);
    std::copy_n(tableSectors.begin(), inHeader, header_.tableSector);

    std::vector<DWORD> lists(master.length() / sizeof(DWORD), freeSector);
    const std::size_t perList = sectorSize / sizeof(DWORD) - 1;
    for (std::size_t index = inHeader; index < tableSectors.size(); ++index) {
        const std::size_t entry = index - inHeader;
        // Skips the last number of each list, which is for the link. With 127 numbers in a list,
        // entry 126 goes to index 126, but entry 127 goes to 128.
        lists[entry + entry / perList] = tableSectors[index];
    }
    for (std::size_t list = 0; list < masterSectors.size(); ++list) {
        lists[list * (perList + 1) + perList] =
            list + 1 < masterSectors.size() ? masterSectors[list + 1] : endOfChain;
    }
    if (const HRESULT result = write(lists.data(), master, 0, master.length()); failed(result)) return result;

    // The header has 512 bytes but takes a whole sector. With sectors of 4096, the other 3584
    // bytes are zeros.
    std::vector<BYTE> first(sectorSize);
    std::memcpy(first.data(), &header_, sizeof header_);
    if (const HRESULT result = writeExactly(file_.bytes(), 0, first.data(), first.size()); failed(result)) {
        return result;
    }
    // Adds one sector for the header: 10 sectors of 512 bytes make a file of 5632. This also cuts
    // off whatever was behind the last sector.
    return file_.bytes().SetSize((file_.endSector() + 1) * sectorSize);
}

// Takes new space, chains it and writes the data there. The size must not be 0, because `chain`
// needs at least one part.
HRESULT CompoundWriter::place(const void* data, std::uint64_t size, DWORD* firstSector) {
    assert(size % file_.sectorSize() == 0);
    Extents& extents = taken_.emplace_back();
    if (const HRESULT result = file_.grow(extents, size); failed(result)) return result;
    *firstSector = chain(extents);
    return write(data, extents, 0, size);
}

// `start` is a position within `target`, not in the file. The data is contiguous in memory, but
// may be spread over several parts of the file.
HRESULT CompoundWriter::write(const void* data, const Extents& target, std::uint64_t start,
                              std::uint64_t size) {
    const auto* next = static_cast<const BYTE*>(data);
    return target.forRange(start, size, [&](std::uint64_t offset, std::uint64_t length) {
        const HRESULT result = writeExactly(file_.bytes(), offset, next, length);
        next += length;
        return result;
    });
}

// Enters the extents in `table_` and returns their first sector. For the parts 4 to 6 and 9, the
// entries become 4 -> 5, 5 -> 6, 6 -> 9 and 9 -> `endOfChain`. There must be at least one part,
// and only the last one may end within a sector, because readers take every earlier sector as
// full.
DWORD CompoundWriter::chain(const Extents& extents) {
    DWORD previous = noEntry;
    for (const Extent& part : extents.parts()) {
        const DWORD first = file_.sectorAt(part.offset);
        const auto count = static_cast<DWORD>(roundUp(part.length, file_.sectorSize()) / file_.sectorSize());
        // Grows at once to all present sectors, so that later chains seldom need to resize. The
        // sum is made as `std::size_t` so that it can't wrap.
        if (table_.size() < first + std::size_t{count}) {
            table_.resize(std::max<std::size_t>(first + std::size_t{count}, file_.endSector()), freeSector);
        }
        if (previous != noEntry) table_[previous] = first;
        for (DWORD sector = first; sector + 1 < first + count; ++sector) table_[sector] = sector + 1;
        previous = first + count - 1;
    }
    table_[previous] = endOfChain;
    return file_.sectorAt(extents.parts().front().offset);
}

void CompoundWriter::mark(const Extents& extents, DWORD value) {
    for (const Extent& part : extents.parts()) {
        const auto first = table_.begin() + file_.sectorAt(part.offset);
        std::fill(first, first + static_cast<std::ptrdiff_t>(part.length / file_.sectorSize()), value);
    }
}

// Call this once, and only after `write` has succeeded: places are recorded before the later steps
// are done, and their extents are moved out here. Empty streams have no place and are left as they
// are.
void CompoundWriter::adopt() noexcept {
    for (std::vector<Place>* places : {&longStreams_, &shortStreams_}) {
        for (Place& place : *places) place.content->moveTo(&file_.bytes(), std::move(place.extents));
    }
}

}  // namespace varnock
