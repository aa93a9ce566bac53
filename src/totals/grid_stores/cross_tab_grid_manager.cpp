/*
 * Keeps the finished grids of cross-tabs by data source and group numbers, and stores them with
 * the document. After `load`, an entry has only an offset, and `findGrid` reads its grid when it
 * is first wanted. Lookups and saving both go through `gridOf`, which gives back only grids that
 * still fit the cross-tab's present groups and summaries. `entriesOf` makes the manager a
 * dependant of the cross-tab, so that `update` can drop the grids when they lose their meaning.
 */
#include "totals/grid_stores/cross_tab_grid_manager.h"

#include "fields/definitions/summary_field.h"
#include "foundation/text/number_text.h"
#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

namespace {

// Returns the index of the data source and the group numbers, each followed by a semicolon. The index 0 is
// left out.
CString gridKeyText(WORD sourceIndex, const CrossTabGridKey& key) {
    const auto part = [](LONG number) {
        CString digits;
        formatLong(digits, number);
        return digits + u";";
    };
    // Index 0 with the groups 3 and 12 gives ";3;12;", and index 2 without groups gives "2;".
    CString text = sourceIndex == 0 ? CString(u";") : part(sourceIndex);
    for (const LONG number : key.groupNumbers) text += part(number);
    return text;
}

// Returns the numbers in a text from `gridKeyText`: the source's index, then the group numbers. Returns none
// for any other text.
std::vector<LONG> numbersOfGridKey(TextView text) {
    std::vector<LONG> numbers;
    std::int64_t number = 0;
    for (const char16_t character : text) {
        if (character == u';') {
            // A semicolon without digits before it adds 0, which restores an index left out:
            // ";3;12;" gives 0, 3 and 12.
            numbers.push_back(static_cast<LONG>(std::exchange(number, 0)));
            continue;
        }
        // `number` is at most 0x7FFFFFFF here, so this can't overflow 64 bits and the check may
        // come after it.
        number = number * 10 + (character - u'0');
        if (character < u'0' || character > u'9' || number > 0x7FFFFFFF) return {};
    }
    return numbers;
}

bool fitsCrossTab(const DSCrossTabGrid& grid, const DSCrossTabTotallerInfo& info) {
    const auto isSame = [](const DSSummaryInfo& kept, const DSSummaryInfo& wanted) {
        return kept.summaryField() == wanted.summaryField() && kept.computation() == wanted.computation();
    };
    // Whether the grid has as many groups on this axis as the cross-tab. Their number is the level of the
    // first header, unless this is the header of "others" or the only one.
    const auto hasTheGroups = [&](GridAxis axis) {
        // Stored order puts inner lines before their totals, so the first header normally has the
        // deepest level, such as 2 for two groups. The axis must have at least one header.
        const DSGridHeaderNode& first = grid.getHeader(axis, 0, false);
        return first.level == info.groups[axis].size() || first.isOthersGroup || grid.getCount(axis) == 1;
    };
    return std::ranges::equal(grid.summaries(), *info.summaries, isSame) &&
           std::ranges::all_of(gridAxes, hasTheGroups);
}

}  // namespace

DSCrossTabGridManager::DSCrossTabGridManager(RDReportDocument& document)
    : document_(document), stream_(document, u"CrossTabGridStream") {}

// --- Grids

DSCrossTabGridManager::Entries& DSCrossTabGridManager::entriesOf(RDCrossTabObject& crossTab) {
    const auto [entries, isNew] = grids_.try_emplace(&crossTab);
    // Registers once for each cross-tab, to match the single `removeDependant` in `removeGrids`.
    // The map is keyed by address, so `update` must learn of a deletion.
    if (isNew) crossTab.addDependant(this);
    return entries->second;
}

CountedPtr<DSCrossTabGrid> DSCrossTabGridManager::gridOf(RDCrossTabObject& crossTab,
                                                         const Entry& entry) const {
    const DSCrossTabTotallerInfo info(crossTab, TextOrder(*document_.reportDefinition()));
    CountedPtr<DSCrossTabGrid> grid = entry.grid;
    if (!grid) {
        SpillReader reader = stream_.readerAt(entry.offset);
        // Ignores errors, because a grid that can't be read is computed again.
        readGrid(reader, stream_.loadedForm(), info, grid).ignore();
    }
    // Grids in memory are checked too, because the cross-tab may have changed since they were
    // made.
    return grid && fitsCrossTab(*grid, info) ? grid : nullptr;
}

CountedPtr<DSValueGrid> DSCrossTabGridManager::findGrid(RDCrossTabObject& crossTab,
                                                        const CrossTabGridKey& key) {
    Entries& entries = entriesOf(crossTab);
    const auto found = entries.find(key);
    if (found == entries.end()) return nullptr;
    // Keeps a grid that was read, so that the next call needn't read it again. An entry without a
    // usable grid is erased.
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
        // True if the key's numbers begin the other's: 3 matches 3 itself and 3, 1, but not 4. An
        // empty list matches all groups of the source.
        return other.dataSource == key.dataSource &&
               std::ranges::mismatch(key.groupNumbers, other.groupNumbers).in1 == key.groupNumbers.end();
    };
    Entries& entries = entriesOf(crossTab);
    // Relies on keys sorted by data source and then by group numbers, so that the matching ones
    // are adjacent.
    auto entry = entries.lower_bound(key);
    while (entry != entries.end() && isBelow(entry->first)) entry = entries.erase(entry);
}

void DSCrossTabGridManager::removeGridsOfDataSource(DWORD dataSource) {
    for (auto& [crossTab, entries] : grids_) {
        // An empty list sorts before the source's other keys. Emptied maps stay in `grids_`,
        // because erasing them here would disturb the outer loop.
        auto entry = entries.lower_bound({dataSource, {}});
        while (entry != entries.end() && entry->first.dataSource == dataSource) entry = entries.erase(entry);
    }
}

void DSCrossTabGridManager::update(CZObject* sender, DWORD hint1, WordParam) {
    if (hint1 == hint::deleted || hint1 == hint::gridValuesDiscarded)
        removeGrids(*static_cast<RDCrossTabObject*>(sender));
}

// The entries must go with the stream, as their offsets refer to its contents. `removeGrids` also
// ends each registration, which clearing the map wouldn't do.
void DSCrossTabGridManager::discardAll() {
    while (!grids_.empty()) removeGrids(*grids_.begin()->first);
    stream_.discard();
}

// --- In the file

ErrorNumber DSCrossTabGridManager::save(TslvStream& stream, const IndexOfSource& indexOf) {
    // A mere lookup leaves an empty map behind, so `grids_` can have elements without any grid to
    // write.
    if (std::ranges::all_of(grids_, [](const auto& grids) { return grids.second.empty(); }))
        return stream_.save(stream, {});
    return stream_.save(stream, [&](const GridStream::AddGrid& add) { return writeGrids(add, indexOf); });
}

ErrorNumber DSCrossTabGridManager::writeGrids(const GridStream::AddGrid& add,
                                              const IndexOfSource& indexOf) const {
    for (RDGridObject* object : document_.reportDefinition()->grids().crossTabs()) {
        const auto found = grids_.find(asCrossTab(object));
        if (found == grids_.end()) continue;
        for (const auto& [key, entry] : found->second) {
            const std::optional<WORD> source = indexOf(key.dataSource);
            // Grids not used since loading are read here, so that they are saved again. Those
            // whose source has no index, or that no longer fit, are left out.
            const CountedPtr<DSCrossTabGrid> grid = source ? gridOf(*found->first, entry) : nullptr;
            if (!grid) continue;
            SpillWriter record;
            if (ErrorNumber error = writeGrid(*grid, record)) return error;
            if (ErrorNumber error = add(object->gridId(), gridKeyText(*source, key), record)) return error;
        }
    }
    return errors::none;
}

ErrorNumber DSCrossTabGridManager::load(TslvStream& stream, const SourceAtIndex& sourceAt) {
    const ErrorNumber error = stream_.load(stream, [&](WORD gridId, const CString& key, DWORD offset) {
        // Without the range check, the cast would turn an id such as 0x101 into 1 and find the
        // wrong cross-tab.
        RDCrossTabObject* crossTab =
            gridId <= 0xFF
                ? asCrossTab(document_.reportDefinition()->grids().findCrossTab(static_cast<BYTE>(gridId)))
                : nullptr;
        if (!crossTab) return setError(errors::notSupported);
        const std::vector<LONG> numbers = numbersOfGridKey(key);
        const bool namesSource = !numbers.empty() && numbers.front() <= 0xFFFF;
        // An unreadable key or unknown source only skips this grid, whereas a missing cross-tab
        // above fails the whole load. The first number is the source's index, and the rest are the
        // group numbers.
        if (const std::optional<DWORD> source =
                namesSource ? sourceAt(static_cast<WORD>(numbers.front())) : std::nullopt)
            entriesOf(*crossTab)[{*source, {numbers.begin() + 1, numbers.end()}}] = {nullptr, offset};
        return errors::none;
    });
    // Entries added before the failure must not remain.
    if (error) discardAll();
    return error;
}

}  // namespace varnock
