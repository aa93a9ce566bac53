#include "totals/spill/spill_region.h"

#include "totals/spill/totaller_errors.h"

namespace varnock {

namespace {

constexpr WORD regionVersion = 0x0901;
constexpr WORD oldestRegionVersion = 0x0550;
constexpr WORD lastOldestValueForm = 0x0551;
constexpr WORD refusedRegionVersion = 0x0900;
constexpr DWORD absent = 0xFFFFFFFF;
constexpr WORD blockRecordSize = 16;
constexpr DWORD mergedBlockFlag = 1u << 30;
constexpr DWORD othersBlockFlag = 1u << 31;
// In bytes, including the terminating zero.
constexpr DWORD maxStoredNameLength = 100;

// Returns the position of a list's record with this index. If it is too large for 32 bits, returns a position
// after the end of any file.
DWORD placeInList(DWORD list, DWORD index, DWORD recordSize) {
    return static_cast<DWORD>(std::min<std::uint64_t>(list + std::uint64_t{index} * recordSize, absent));
}

}  // namespace

struct SpillRegion::Header {
    static constexpr WORD size = 38;

    void write(SpillWriter& writer) const {
        writer.value<WORD>(version);
        writer.value<WORD>(size);
        writer.value<WORD>(levelCount);
        writer.value<WORD>(grids.keyCount != 0 ? DSSpilledCrossTabGrids::keyRecordSize : 0);
        writer.value<DWORD>(grids.keyCount);
        writer.zeros(2 * sizeof(DWORD));
        writer.value<DWORD>(grids.dataLength);
        writer.value<DWORD>(grids.keyPosition);
        writer.value<DWORD>(grids.dataPosition);
        writer.value<WORD>(grids.version);
        writer.value<DWORD>(0);
    }

    ErrorNumber read(SpillReader& reader) {
        version = reader.value<WORD>();
        const WORD storedSize = reader.value<WORD>();
        if (!reader.error() &&
            (version < oldestRegionVersion || version > regionVersion || version == refusedRegionVersion)) {
            return setError(totallerErrors::unknownVersion);
        }
        levelCount = reader.value<WORD>();
        grids.keySize = reader.value<WORD>();
        grids.keyCount = reader.value<DWORD>();
        grids.keyPosition = reader.value<DWORD>();
        grids.dataPosition = reader.value<DWORD>();
        grids.dataLength = reader.value<DWORD>();
        hasOwnGridPositions = reader.position() < storedSize;
        if (hasOwnGridPositions) {
            grids.keyPosition = reader.value<DWORD>();
            grids.dataPosition = reader.value<DWORD>();
        }
        grids.version = reader.position() < storedSize ? reader.value<WORD>() : WORD{0x0600};
        if (reader.position() < storedSize && reader.value<DWORD>() != 0) {
            return setError(totallerErrors::headerUnreadable, errors::notSupported);
        }
        reader.skipTo(storedSize);
        return totallerErrors::because(totallerErrors::headerUnreadable, reader.error());
    }

    WORD version = regionVersion;
    WORD levelCount = 0;
    DSSpilledCrossTabGrids::StoredPlace grids;
    bool hasOwnGridPositions = true;
};

struct SpillRegion::LevelHeader {
    static constexpr DWORD size = 44;

    void write(SpillWriter& writer) const {
        writer.value<DWORD>(size);
        writer.value<WORD>(blockSize);
        writer.value<WORD>(subBlockSize);
        for (const DWORD word :
             {blockCount, blocks, subBlockCount, subBlocks, values, valueLength, hierarchy, absent, names}) {
            writer.value<DWORD>(word);
        }
    }

    ErrorNumber read(SpillReader& reader) {
        const std::uint64_t start = reader.position();
        const std::uint64_t end = start + reader.value<DWORD>();
        blockSize = reader.value<WORD>();
        subBlockSize = reader.value<WORD>();
        for (DWORD* word : {&blockCount, &blocks, &subBlockCount, &subBlocks, &values, &valueLength}) {
            *word = reader.value<DWORD>();
        }
        // Reads `names` twice, because later versions have an unused word before it.
        for (DWORD* word : {&hierarchy, &names, &names}) {
            if (reader.position() < end) *word = reader.value<DWORD>();
        }
        reader.skipTo(end);
        reader.check(blockSize >= blockRecordSize && (subBlockCount == 0 || subBlockSize >= blockRecordSize));
        return totallerErrors::because(totallerErrors::levelHeaderUnreadable, reader.error());
    }

    WORD blockSize = blockRecordSize;
    WORD subBlockSize = blockRecordSize;
    DWORD blockCount = 0;
    DWORD blocks = absent;
    DWORD subBlockCount = 0;
    DWORD subBlocks = absent;
    DWORD values = 0;
    DWORD valueLength = 0;
    DWORD hierarchy = absent;
    DWORD names = absent;
};

// --- Writing

ErrorNumber SpillRegion::write(GroupIndex& index, std::span<const CString> names, SpillFile& region) {
    Header header;
    header.levelCount = static_cast<WORD>(index.levels.size());
    std::vector<LevelHeader> levels(index.levels.size());

    // `position` may overflow, which is harmless: `append` fails if the region reaches 4 GiB.
    DWORD position = Header::size + header.levelCount * LevelHeader::size;
    header.grids.dataLength = index.grids.records().size();
    if (index.grids.count() != 0) header.grids.dataPosition = position;
    position += header.grids.dataLength;
    for (std::size_t level = levels.size(); level-- > 0;) {
        levels[level].values = position;
        levels[level].valueLength = index.levels[level].valueLength();
        position += levels[level].valueLength;
    }
    SpillWriter lists;
    for (std::size_t level = 0; level < levels.size(); ++level) {
        writeLists(index.levels[level], level == 1 ? names : std::span<const CString>(), position,
                   levels[level], lists);
    }
    header.grids.keyCount = index.grids.count();
    if (header.grids.keyCount != 0) header.grids.keyPosition = position + static_cast<DWORD>(lists.size());
    index.grids.writeKeys(lists);

    SpillWriter headers;
    header.write(headers);
    for (const LevelHeader& level : levels) level.write(headers);
    if (ErrorNumber error = region.append(headers.written())) return error;
    if (ErrorNumber error = region.append(index.grids.records(), 0, header.grids.dataLength)) return error;
    for (std::size_t level = levels.size(); level-- > 0;) {
        if (ErrorNumber error = region.append(index.levels[level].values_, 0, levels[level].valueLength))
            return error;
    }
    return region.append(lists.written());
}

void SpillRegion::writeLists(const SpilledLevel& level, std::span<const CString> names, DWORD start,
                             LevelHeader& header, SpillWriter& lists) {
    const auto here = [&] { return start + static_cast<DWORD>(lists.size()); };
    const auto writeRecord = [](SpillWriter& writer, std::initializer_list<DWORD> words) {
        for (const DWORD word : words) writer.value<DWORD>(word);
    };

    SpillWriter subBlocks;
    header.blockCount = level.blockCount();
    header.blocks = here();
    for (DWORD i = 0; i < level.blockCount(); ++i) {
        const SpilledLevel::Block& block = level.blocks_[i];
        const DWORD count = level.end(i) - block.position;
        if (block.merged == SpilledLevel::none) {
            writeRecord(lists, {block.key, block.position, count, block.valueOffset});
            continue;
        }
        const DWORD first =
            header.subBlockCount | mergedBlockFlag | (level.isOthersGroup(i) ? othersBlockFlag : 0);
        header.subBlockCount += level.rangeCount(i);
        writeRecord(lists, {first, block.position, count, header.subBlockCount - 1});
        for (DWORD r = 0, position = block.position; r < level.rangeCount(i); ++r) {
            const SpilledLevel::Range range = level.getRange(i, r);
            writeRecord(subBlocks, {range.firstNumber, position, range.count, block.valueOffset});
            position += range.count;
        }
    }
    if (header.subBlockCount != 0) header.subBlocks = here();
    lists.bytes(subBlocks.written().data(), subBlocks.size());

    if (!level.hierarchy_.empty()) header.hierarchy = here();
    for (const SpilledLevel::HierarchyPlace& place : level.hierarchy_) {
        lists.value<WORD>(place.depth);
        lists.value<DWORD>(place.childCount);
    }

    // Writes a table with the place of each group's name, and then the names, from last to first.
    if (names.empty()) return;
    header.names = here();
    const auto storedSize = [](const CString& name) {
        const std::size_t size = (name.view().size() + 1) * sizeof(char16_t);
        return size <= maxStoredNameLength ? static_cast<DWORD>(size) : 0;
    };
    auto offset = static_cast<DWORD>(names.size() * 2 * sizeof(DWORD));
    for (const CString& name : names) offset += storedSize(name);
    for (const CString& name : names) {
        offset -= storedSize(name);
        writeRecord(lists, {storedSize(name) != 0 ? offset : absent, storedSize(name)});
    }
    for (std::size_t i = names.size(); i-- > 0;) lists.bytes(names[i].c_str(), storedSize(names[i]));
}

// --- Reading

ErrorNumber SpillRegion::read(SpillFile& region, bool hasUnicodeTexts, GroupIndex& index) {
    SpillReader reader(region);
    Header header;
    if (ErrorNumber error = header.read(reader)) return error;
    if (header.levelCount != index.levels.size()) return setError(totallerErrors::headerUnreadable);
    std::vector<LevelHeader> levels(header.levelCount);
    for (LevelHeader& level : levels) {
        if (ErrorNumber error = level.read(reader)) return setError(totallerErrors::headerUnreadable, error);
    }
    // In the oldest files, the positions of cross-tab grids count from the beginning of a larger file. Makes
    // them count from the beginning of this region, where the grids directly follow the headers.
    if (!header.hasOwnGridPositions) {
        header.grids.keyPosition -= header.grids.dataPosition - reader.position();
        header.grids.dataPosition = reader.position();
    }

    const ValueRecordForm form{.hasUnicodeTexts = hasUnicodeTexts,
                               .isOldest = header.version <= lastOldestValueForm};
    for (std::size_t i = 0; i < levels.size(); ++i) {
        SpilledLevel& level = index.levels[i];
        DWORD recordCount = 0;
        ErrorNumber error = readBlocks(region, levels[i], form, level, recordCount);
        if (i == 0) index.recordCount = recordCount;
        if (!error && (recordCount != index.recordCount || (i == 0 && level.blockCount() != 1))) {
            error = errors::invalidRecord;
        }
        // Checks that each outer group begins with a group of this level.
        for (DWORD outer = 0; !error && i > 0 && recordCount > 0 && outer < index.levels[i - 1].blockCount();
             ++outer) {
            const DWORD first = index.levels[i - 1].position(outer);
            if (level.position(level.findBlock(first)) != first) error = errors::invalidRecord;
        }
        if (!error) error = readHierarchy(region, levels[i], level);
        if (!error && i == 1) error = readNames(region, levels[i], hasUnicodeTexts, level);
        if (error) return setError(totallerErrors::levelIndexUnreadable, error);
    }
    return index.grids.load(region, header.grids, form);
}

ErrorNumber SpillRegion::readBlocks(SpillFile& region, const LevelHeader& header, const ValueRecordForm& form,
                                    SpilledLevel& level, DWORD& recordCount) {
    struct Record {
        DWORD key, position, count, last;
    };
    const auto readList = [&](DWORD list, DWORD count, DWORD size, std::vector<Record>& records) {
        SpillReader reader(region, count != 0 ? list : 0);
        for (DWORD i = 0; i < count && !reader.error(); ++i) {
            records.push_back(
                {reader.value<DWORD>(), reader.value<DWORD>(), reader.value<DWORD>(), reader.value<DWORD>()});
            reader.skipTo(placeInList(list, i + 1, size));
        }
        return reader.error();
    };
    std::vector<Record> blocks;
    std::vector<Record> subBlocks;
    if (ErrorNumber error = readList(header.blocks, header.blockCount, header.blockSize, blocks))
        return error;
    if (ErrorNumber error = readList(header.subBlocks, header.subBlockCount, header.subBlockSize, subBlocks))
        return error;

    // Reads the groups' totals and sub-blocks (ranges of records) only forwards, so that groups of a damaged
    // file can't share any.
    const bool hasValues = !level.info_.summaries->empty();
    SpillReader reader(region, hasValues ? header.values : 0,
                       hasValues ? placeInList(header.values, 1, header.valueLength) : 0);
    DSSummaryValues values(level.info_.summaries.get());
    std::vector<SpilledLevel::Range> ranges;
    DWORD nextSubBlock = 0;
    const auto fitsRecords = [](DWORD first, DWORD count) {
        return first <= SpilledLevel::maxRecords && count <= SpilledLevel::maxRecords - first;
    };
    for (const Record& block : blocks) {
        DWORD key = block.key & (mergedBlockFlag - 1);
        DWORD valueOffset = block.last;
        const bool isEmptyReport = !level.info_.group && block.count == 0;
        reader.check(block.position == recordCount && (block.count > 0 || isEmptyReport) &&
                     fitsRecords(recordCount, block.count));
        ranges.clear();
        if ((block.key & mergedBlockFlag) != 0 &&
            reader.check(key >= nextSubBlock && key <= block.last && block.last < subBlocks.size())) {
            std::uint64_t covered = 0;
            for (nextSubBlock = key; nextSubBlock <= block.last; ++nextSubBlock) {
                const Record& range = subBlocks[nextSubBlock];
                reader.check(fitsRecords(range.key, range.count));
                // Ignores ranges of records beyond the group's record count: an outer group may also have
                // those of discarded inner groups.
                if (covered < block.count) {
                    ranges.push_back(
                        {range.key, std::min(range.count, static_cast<DWORD>(block.count - covered))});
                }
                covered += range.count;
            }
            reader.check(covered >= block.count && !ranges.empty());
            valueOffset = subBlocks[key].last;
            key = subBlocks[key].key;
        }
        if (hasValues) reader.skipTo(std::uint64_t{header.values} + valueOffset);
        if (reader.error()) return reader.error();
        if (ErrorNumber error = readValueRecord(reader, form, values)) return error;
        level.addBlock(key, block.position, (block.key & othersBlockFlag) != 0, ranges);
        if (ErrorNumber error = level.addValues(values)) return error;
        recordCount += block.count;
    }
    return errors::none;
}

ErrorNumber SpillRegion::readHierarchy(SpillFile& region, const LevelHeader& header, SpilledLevel& level) {
    if (header.hierarchy == absent || !level.info_.group || !level.info_.group->isHierarchical())
        return errors::none;
    SpillReader reader(region, header.hierarchy);
    for (DWORD i = 0; i < level.blockCount(); ++i)
        level.addHierarchyPlace({reader.value<WORD>(), reader.value<DWORD>()});
    return reader.error();
}

ErrorNumber SpillRegion::readNames(SpillFile& region, const LevelHeader& header, bool isUnicode,
                                   SpilledLevel& level) {
    if (header.names == absent) return errors::none;
    SpillReader table(region, header.names);
    std::vector<std::pair<DWORD, DWORD>> places(level.blockCount());
    for (auto& [offset, length] : places) {
        offset = table.value<DWORD>();
        length = table.value<DWORD>();
    }
    level.names_.resize(places.size());
    for (std::size_t i = places.size(); i-- > 0 && !table.error();) {
        const auto [offset, length] = places[i];
        if (offset == absent || length > maxStoredNameLength) continue;
        SpillReader name(region, placeInList(header.names, 1, offset));
        level.names_[i] = storedText(name.bytes(length), isUnicode);
        if (name.error()) return name.error();
    }
    return table.error();
}

}  // namespace varnock
