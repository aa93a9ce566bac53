#include "totals/grid_stores/cross_tab_grid_manager.h"

#include "fields/definitions/summary_field.h"
#include "foundation/files/stream_file.h"
#include "foundation/text/number_text.h"
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"
#include "totals/spill/totaller_errors.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

namespace {

constexpr ErrorNumber savedGridsFailed{29748};
constexpr RecordKind gridManagerRecord{.tag = 107, .width = LengthWidth::one};
constexpr TextView gridStreamName = u"CrossTabGridStream";
constexpr WORD gridStreamVersion = 0x0900;
constexpr WORD implodedGridStream = 0x0600;
constexpr WORD firstWithGridIds = 0x0801;
constexpr WORD gridStoreMark = 0x0600;
constexpr WORD gridStoreHeaderSize = 28;

// The index of the data source, which is left out for the first, and the group numbers, each with a
// semicolon.
CString gridKeyText(WORD sourceIndex, const CrossTabGridKey& key) {
    const auto part = [](LONG number) {
        CString digits;
        formatLong(digits, number);
        return digits + u";";
    };
    CString text = sourceIndex == 0 ? CString(u";") : part(sourceIndex);
    for (const LONG number : key.groupNumbers) text += part(number);
    return text;
}

// The index comes first; nothing for any other text.
std::vector<LONG> numbersOfGridKey(TextView text) {
    std::vector<LONG> numbers;
    std::int64_t number = 0;
    for (const char16_t character : text) {
        if (character == u';') {
            numbers.push_back(static_cast<LONG>(std::exchange(number, 0)));
            continue;
        }
        number = number * 10 + (character - u'0');
        if (character < u'0' || character > u'9' || number > 0x7FFFFFFF) return {};
    }
    return numbers;
}

bool fitsCrossTab(const DSCrossTabGrid& grid, const DSCrossTabTotallerInfo& info) {
    const auto isSame = [](const DSSummaryInfo& kept, const DSSummaryInfo& wanted) {
        return kept.summaryField() == wanted.summaryField() && kept.computesTheSame(wanted);
    };
    // The first line of a grid with any records is one of the innermost group, or the others of an outer one.
    const auto hasTheGroups = [&](GridAxis axis) {
        const DSGridHeaderNode& first = grid.getHeader(axis, 0, false);
        return first.level == info.groups[axis].size() || first.isOthersGroup || grid.getCount(axis) == 1;
    };
    return std::ranges::equal(grid.summaries(), *info.summaries, isSame) &&
           std::ranges::all_of(gridAxes, hasTheGroups);
}

}  // namespace

// --- Grids

DSCrossTabGridManager::Entries& DSCrossTabGridManager::entriesOf(RDCrossTabObject& crossTab) {
    const auto [entries, isNew] = grids_.try_emplace(&crossTab);
    if (isNew) crossTab.addDependant(this);
    return entries->second;
}

CountedPtr<DSCrossTabGrid> DSCrossTabGridManager::gridOf(RDCrossTabObject& crossTab,
                                                         const Entry& entry) const {
    const DSCrossTabTotallerInfo info(crossTab, TextOrder(*document_.reportDefinition()));
    CountedPtr<DSCrossTabGrid> grid = entry.grid;
    if (!grid) {
        SpillReader reader(*loaded_, entry.offset);
        // It is computed anew then.
        readGrid(reader, loadedForm_, info, grid).ignore();
    }
    return grid && fitsCrossTab(*grid, info) ? grid : nullptr;
}

CountedPtr<DSValueGrid> DSCrossTabGridManager::findGrid(RDCrossTabObject& crossTab,
                                                        const CrossTabGridKey& key) {
    Entries& entries = entriesOf(crossTab);
    const auto found = entries.find(key);
    if (found == entries.end()) return nullptr;
    const CountedPtr<DSCrossTabGrid> grid = found->second.grid = gridOf(crossTab, found->second);
    if (!grid) entries.erase(found);
    return grid;
}

void DSCrossTabGridManager::addGrid(RDCrossTabObject& crossTab, const CrossTabGridKey& key,
                                    const CountedPtr<DSValueGrid>& grid) {
    if (auto* ofCrossTab = dynamic_cast<DSCrossTabGrid*>(grid.get()))
        entriesOf(crossTab)[key].grid = ofCrossTab;
}

void DSCrossTabGridManager::removeGrids(RDCrossTabObject& crossTab) {
    if (grids_.erase(&crossTab) != 0) crossTab.removeDependant(this);
}

void DSCrossTabGridManager::removeGridsBelow(RDCrossTabObject& crossTab, const CrossTabGridKey& key) {
    const auto isBelow = [&](const CrossTabGridKey& other) {
        return other.dataSource == key.dataSource &&
               std::ranges::mismatch(key.groupNumbers, other.groupNumbers).in1 == key.groupNumbers.end();
    };
    Entries& entries = entriesOf(crossTab);
    auto entry = entries.lower_bound(key);
    while (entry != entries.end() && isBelow(entry->first)) entry = entries.erase(entry);
}

void DSCrossTabGridManager::removeGridsOfDataSource(DWORD dataSource) {
    for (auto& [crossTab, entries] : grids_) {
        auto entry = entries.lower_bound({dataSource, {}});
        while (entry != entries.end() && entry->first.dataSource == dataSource) entry = entries.erase(entry);
    }
}

void DSCrossTabGridManager::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::deleted || hint1 == hint::gridValuesDiscarded)
        removeGrids(*static_cast<RDCrossTabObject*>(sender));
}

void DSCrossTabGridManager::discardAll() {
    while (!grids_.empty()) removeGrids(*grids_.begin()->first);
    loaded_.reset();
    discardStream();
}

void DSCrossTabGridManager::discardStream() {
    adoption_.cancel();
    if (streamNumber_ != 0) document_.destroyBinaryData(std::exchange(streamNumber_, 0), gridStreamName);
}

// --- Saving

ErrorNumber DSCrossTabGridManager::save(TslvStream& stream, const IndexOfSource& indexOf) {
    DWORD number = 0;
    DWORD length = 0;
    const bool hasGrids =
        std::ranges::any_of(grids_, [](const auto& grids) { return !grids.second.empty(); });
    if (ErrorNumber error = hasGrids ? writeGridStream(indexOf, number, length) : errors::none) {
        return setError(savedGridsFailed, error);
    }
    // All that was read of the old stream is at hand.
    if (streamNumber_ != 0 && document_.homeStorage() == document_.rootStorage()) {
        document_.destroyBinaryData(streamNumber_, gridStreamName);
    }
    adoption_.expect(document_, [this, number] { streamNumber_ = number; });
    return saveRecord(stream, gridManagerRecord, [&](RecordFields& record) {
        record.spare16(hasGrids ? gridStreamVersion : 0);
        if (!hasGrids) return;
        record.int32(number);
        record.int32(length);
    });
}

ErrorNumber DSCrossTabGridManager::writeGridStream(const IndexOfSource& indexOf, DWORD& number,
                                                   DWORD& length) {
    SpillFile store(&document_);
    if (ErrorNumber error = writeStore(store, indexOf))
        return setError(totallerErrors::gridStoreNotWritten, error);
    number = document_.takeBinaryDataNumber();
    auto file =
        document_.openBinaryData(number, stgm::create | stgm::write | stgm::shareExclusive, gridStreamName);
    if (!file) return setError(errors::fileFailed);
    ErrorNumber error = store.compressTo(*file, length, nullptr);
    if (!error) error = file->close();
    file.reset();
    if (error) document_.destroyBinaryData(number, gridStreamName);
    return error;
}

// A header, the records of the grids, and their index.
ErrorNumber DSCrossTabGridManager::writeStore(SpillFile& store, const IndexOfSource& indexOf) const {
    SpillFile records(&document_);
    SpillWriter index;
    DWORD count = 0;
    for (RDGridObject* object : document_.reportDefinition()->crossTabs()) {
        const auto found = grids_.find(asCrossTab(object));
        if (found == grids_.end()) continue;
        for (const auto& [key, entry] : found->second) {
            const std::optional<WORD> source = indexOf(key.dataSource);
            const CountedPtr<DSCrossTabGrid> grid = source ? gridOf(*found->first, entry) : nullptr;
            if (!grid) continue;
            const CString text = gridKeyText(*source, key);
            const std::size_t textSize = text.view().size() * sizeof(char16_t);
            if (textSize > 0xFFFF) return setError(errors::notSupported);
            index.value<WORD>(object->gridId());
            index.value<DWORD>(records.size());
            index.value<WORD>(static_cast<WORD>(textSize));
            index.bytes(text.c_str(), textSize);
            ++count;
            SpillWriter record;
            if (ErrorNumber error = writeGrid(*grid, record)) return error;
            if (ErrorNumber error = records.append(record.written())) return error;
        }
    }
    SpillWriter header;
    header.value<WORD>(gridStoreMark);
    header.value<WORD>(gridStoreHeaderSize);
    header.value<DWORD>(count);
    header.value<WORD>(gridStoreMark);
    header.value<DWORD>(gridStoreHeaderSize + records.size());
    header.value<DWORD>(static_cast<DWORD>(index.size()));
    header.value<DWORD>(gridStoreHeaderSize);
    header.value<DWORD>(records.size());
    header.value<WORD>(GridRecordForm::currentVersion);
    if (ErrorNumber error = store.append(header.written())) return error;
    if (ErrorNumber error = store.append(records, 0, records.size())) return error;
    return store.append(index.written());
}

// --- Loading

ErrorNumber DSCrossTabGridManager::load(TslvStream& stream, const SourceAtIndex& sourceAt) {
    bool present = false;
    WORD formatVersion = 0;
    ErrorNumber error = loadFields(stream, [&](RecordFields& outer) {
        outer.optionalRecord(gridManagerRecord, present, [&](RecordFields& record) {
            record.int16(formatVersion);
            if (formatVersion != 0) record.int32(streamNumber_);
        });
    });
    if (error == errors::wrongVersion) return errors::none;
    if (!error && formatVersion > gridStreamVersion) discardStream();
    if (!error && streamNumber_ != 0) error = loadGridStream(formatVersion, sourceAt);
    if (error) discardAll();
    return totallerErrors::because(savedGridsFailed, error);
}

ErrorNumber DSCrossTabGridManager::loadGridStream(WORD formatVersion, const SourceAtIndex& sourceAt) {
    const auto file =
        document_.openBinaryData(streamNumber_, stgm::read | stgm::shareExclusive, gridStreamName);
    if (!file) return setError(errors::fileNotFound);
    loaded_ = std::make_unique<SpillFile>(&document_);
    ErrorNumber error = formatVersion == implodedGridStream
                            ? loaded_->explodeFrom(*file, 0)
                            : loaded_->expandFrom(*file, 0, file->getLength());
    if (!error) error = readIndex(formatVersion >= firstWithGridIds, sourceAt);
    return totallerErrors::because(totallerErrors::gridStoreUnreadable, error);
}

ErrorNumber DSCrossTabGridManager::readIndex(bool hasUnicodeTexts, const SourceAtIndex& sourceAt) {
    SpillReader reader(*loaded_);
    const WORD firstMark = reader.value<WORD>();
    const WORD headerSize = reader.value<WORD>();
    const DWORD count = reader.value<DWORD>();
    if (firstMark != gridStoreMark || reader.value<WORD>() != gridStoreMark)
        return setError(totallerErrors::unknownVersion);
    const DWORD indexOffset = reader.value<DWORD>();
    reader.value<DWORD>();
    const DWORD dataOffset = reader.value<DWORD>();
    const DWORD dataLength = reader.value<DWORD>();
    loadedForm_ = {headerSize >= gridStoreHeaderSize ? reader.value<WORD>() : gridStoreMark,
                   {hasUnicodeTexts}};
    // Before they had ids, only OLAP grids were kept like this.
    if (count != 0 && loadedForm_.version < firstWithGridIds) return setError(errors::notSupported);
    reader.check(std::uint64_t{dataOffset} + dataLength <= loaded_->size());

    if (count != 0) reader.skipTo(indexOffset);
    for (DWORD i = 0; i < count && !reader.error(); ++i) {
        const WORD gridId = reader.value<WORD>();
        const DWORD offset = reader.value<DWORD>();
        const std::vector<LONG> numbers =
            numbersOfGridKey(storedText(reader.bytes(reader.value<WORD>()), hasUnicodeTexts));
        if (!reader.check(offset < dataLength)) break;
        RDCrossTabObject* crossTab =
            gridId <= 0xFF
                ? asCrossTab(document_.reportDefinition()->findCrossTabById(static_cast<BYTE>(gridId)))
                : nullptr;
        if (!crossTab) return setError(errors::notSupported);
        const bool namesSource = !numbers.empty() && numbers.front() <= 0xFFFF;
        if (const std::optional<DWORD> source =
                namesSource ? sourceAt(static_cast<WORD>(numbers.front())) : std::nullopt) {
            entriesOf(*crossTab)[{*source, {numbers.begin() + 1, numbers.end()}}] = {nullptr,
                                                                                     dataOffset + offset};
        }
    }
    return reader.error();
}

}  // namespace varnock
