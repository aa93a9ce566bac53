/*
 * Keeps each grid of a totaller as a record in a spill file, with `places_` mapping its level,
 * first record and grid ID to the record's offset. `findGrid` looks first among the few grids in
 * `atHand_` and otherwise reads the record. The records are in the current form whatever version
 * they were saved in, because `load` reads stored ones and passes them through `addGrid`.
 */
#include "totals/grid_stores/spilled_grids.h"

#include <cassert>

#include "model/grids/cross_tab_object.h"
#include "model/report/report_definition.h"
#include "totals/spill/totaller_errors.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

ErrorNumber DSSpilledCrossTabGrids::addGrid(WORD level, DWORD firstRecord, DWORD recordCount,
                                            const CountedPtr<DSCrossTabGrid>& grid) {
    const Key key{level, firstRecord, grid->gridObject()->gridId()};
    // The size before the append is the offset at which this record will start.
    const Place place{records_.size(), recordCount};
    SpillWriter writer;
    ErrorNumber error = writeGrid(*grid, writer);
    if (!error) error = records_.append(writer.written());
    if (error) return setError(totallerErrors::groupNotWritten, error);
    // Entered after the append has succeeded, so a failed write leaves no new place. Adding a key
    // again points it to the new record.
    places_[key] = place;
    keepAtHand(key, grid);
    return errors::none;
}

void DSSpilledCrossTabGrids::keepAtHand(const Key& key, const CountedPtr<DSCrossTabGrid>& grid) {
    constexpr std::size_t maxCachedGrids = 8;
    // The newest grid is in front, so the ninth pushes out the oldest, and a key that was added
    // twice finds its latest grid. A hit in `findGrid` doesn't move a grid forward.
    if (atHand_.size() == maxCachedGrids) atHand_.pop_back();
    atHand_.emplace(atHand_.begin(), key, grid);
}

ErrorNumber DSSpilledCrossTabGrids::findGrid(WORD level, DWORD firstRecord,
                                             const DSCrossTabTotallerInfo& crossTab,
                                             CountedPtr<DSCrossTabGrid>& grid) {
    grid.reset();
    const Key key{level, firstRecord, crossTab.gridId};
    for (const auto& [kept, keptGrid] : atHand_) {
        if (kept != key) continue;
        grid = keptGrid;
        return errors::none;
    }
    const auto found = places_.find(key);
    if (found == places_.end()) return errors::none;
    SpillReader reader(records_, found->second.offset);
    if (ErrorNumber error = readGrid(reader, {}, crossTab, grid))
        return setError(totallerErrors::gridLookupFailed, error);
    keepAtHand(key, grid);
    return errors::none;
}

// `places_` stays, so the grids can still be found and are then read from the spill file again.
void DSSpilledCrossTabGrids::releaseBuffers() noexcept {
    records_.releaseBuffers();
    atHand_.clear();
}

// --- Saved data

void DSSpilledCrossTabGrids::writeKeys(SpillWriter& writer) const {
    // Each key takes 16 bytes, as `keyRecordSize` says. Offsets count from the start of
    // `records_`, so `load` adds the position of the data.
    for (const auto& [key, place] : places_) {
        writer.value<WORD>(key.level);
        writer.value<WORD>(key.gridId);
        writer.value<DWORD>(key.firstRecord);
        writer.value<DWORD>(place.offset);
        writer.value<DWORD>(place.recordCount);
    }
}

// Finds the cross-tab of a stored grid. Older versions identify it by its position among the report's
// cross-tabs.
const DSCrossTabTotallerInfo* DSSpilledCrossTabGrids::findStoredCrossTab(WORD level, WORD gridKey,
                                                                         WORD version) const {
    if (level > info_.getGroupCount()) return nullptr;
    for (const auto& info : info_.getLevelInfo(level).crossTabInfos) {
        const RDCrossTabObject* crossTab = info->crossTabObject();
        if (!crossTab) continue;
        const std::vector<RDGridObject*>& all = crossTab->getReportDefinition()->grids().crossTabs();
        // A stored position beyond the present cross-tabs matches none, and `load` then skips the
        // grid.
        if (version >= GridRecordForm::currentVersion ? info->gridId == gridKey
                                                      : gridKey < all.size() && all[gridKey] == crossTab) {
            return info.get();
        }
    }
    return nullptr;
}

ErrorNumber DSSpilledCrossTabGrids::load(SpillFile& region, const StoredPlace& place,
                                         const ValueRecordForm& values) {
    assert(count() == 0);
    constexpr WORD oldestKeySize = 12;
    if (place.keyCount == 0) return errors::none;
    struct Stored {
        const DSCrossTabTotallerInfo* crossTab;
        DWORD firstRecord;
        Place place;
    };
    std::vector<Stored> grids;
    SpillReader keys(region, place.keyPosition);
    keys.check(place.keySize == keyRecordSize || place.keySize == oldestKeySize);
    for (DWORD i = 0; i < place.keyCount && !keys.error(); ++i) {
        const WORD level = keys.value<WORD>();
        // The braces evaluate from left to right, which makes the reads follow the order of
        // `writeKeys`. Keys of 12 bytes end after the offset, and their record count becomes 1.
        const Stored stored{findStoredCrossTab(level, keys.value<WORD>(), place.version),
                            keys.value<DWORD>(),
                            {keys.value<DWORD>(), place.keySize == keyRecordSize ? keys.value<DWORD>() : 1}};
        // Skips the grids of deleted cross-tabs, which nothing uses.
        if (stored.crossTab) grids.push_back(stored);
    }
    if (keys.error()) return setError(totallerErrors::gridStoreUnreadable, keys.error());

    // Sorts the grids by position, so that one pass over the records is enough.
    std::ranges::sort(grids, {}, [](const Stored& stored) { return stored.place.offset; });
    SpillReader reader(region, place.dataPosition);
    for (const Stored& stored : grids) {
        CountedPtr<DSCrossTabGrid> grid;
        // Jumps over the records of cross-tabs that were skipped above. The sum is made in 64
        // bits, so it can't wrap.
        reader.skipTo(std::uint64_t{place.dataPosition} + stored.place.offset);
        ErrorNumber error = readGrid(reader, {place.version, values}, *stored.crossTab, grid);
        if (!error)
            error = addGrid(stored.crossTab->level, stored.firstRecord, stored.place.recordCount, grid);
        if (error) return setError(totallerErrors::gridStoreUnreadable, error);
    }
    return errors::none;
}

}  // namespace varnock
