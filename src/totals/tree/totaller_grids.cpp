// The functions of `DSTotaller` that compute grids for one of its groups on request.
#include "model/grids/cross_tab_object.h"
#include "rows/buffers/record_value_cache.h"
#include "totals/cross_tabs/cross_tab_totaller.h"
#include "totals/spill/totaller_errors.h"
#include "totals/tree/printed_formulas.h"
#include "totals/tree/totaller_state.h"

namespace varnock {

namespace {

// Computes the grid of a cross-tab. `walk` receives a function, which it must call for each record.
template <class Walk>
ErrorNumber totalCrossTab(const DSCrossTabTotallerInfo& info, CountedPtr<DSCrossTabGrid>& grid, Walk&& walk) {
    DSCrossTabTotaller totaller(info);
    ErrorNumber error = walk([&](DSRecordValueBuffer& record) { return totaller.addRecord(record); });
    if (!error) error = totaller.buildGrid(grid);
    // A cancellation keeps its own code, so that callers can tell it from a failure. Other errors
    // are passed on as the cause of `gridFailed`.
    return error == errors::userCancelled ? error
                                          : totallerErrors::because(totallerErrors::gridFailed, error);
}

}  // namespace

// Looks for a stored grid first, and computes one from the records only if there is none. Stored
// grids are found by level and first record, so any record of a group leads to the same grid. The
// caller's pointer is emptied at the start and set only on success.
ErrorNumber DSTotaller::getCrossTabGrid(DWORD recordIndex, RDCrossTabObject& crossTab,
                                        CountedPtr<DSValueGrid>& grid) {
    grid.reset();
    const DSCrossTabTotallerInfo* crossTabInfo = info().findCrossTabInfo(crossTab);
    if (!crossTabInfo) return errors::none;
    const WORD level = crossTabInfo->level;
    std::optional<TotallerGroup> group;
    if (ErrorNumber error = getGroupAt(level, recordIndex, group); error || !group) return error;
    // Comes after the search for the group, so a totaller without records returns an empty grid
    // instead of this error.
    if (!crossTabInfo->computableFromRecords) return setError(errors::notSupported);
    CountedPtr<DSCrossTabGrid> found;
    if (ErrorNumber error = state_->index.grids.findGrid(level, group->firstRecord(), *crossTabInfo, found))
        return error;
    if (!found) {
        // Computes the grid from the records, because grids aren't stored before their group has all its
        // records.
        const auto walk = [&](const PrintedRecords::Visit& visit) { return walkRecords(*group, visit); };
        if (ErrorNumber error = totalCrossTab(*crossTabInfo, found, walk)) return error;
        // Until the totaller is finished, the group may still grow. A grid stored too early would
        // be found again by later calls and lack the records added since.
        if (found && isFinished()) {
            if (ErrorNumber error =
                    state_->index.grids.addGrid(level, group->firstRecord(), group->recordCount(), found)) {
                return error;
            }
        }
    }
    grid = found;
    return errors::none;
}

// Unlike `getCrossTabGrid`, this stores nothing in the index, so each call goes through the
// records again.
ErrorNumber DSTotaller::buildCrossTabGrid(DWORD recordIndex, RDCrossTabObject& crossTab,
                                          PrintedRecords& records, CountedPtr<DSValueGrid>& grid) {
    grid.reset();
    if (!DSCrossTabTotallerInfo::hasValues(crossTab)) return errors::none;
    std::optional<TotallerGroup> group;
    if (ErrorNumber error = getGroupAt(crossTab.getAreaGroupLevel(), recordIndex, group)) {
        return setError(totallerErrors::gridFailed, error);
    }
    if (!group) return errors::none;
    const DSCrossTabTotallerInfo crossTabInfo(crossTab, info().getStringCompare());
    // The formulas of the groups on the axes and of the summaries must all be collected before the
    // walk, which receives them as one ordered list.
    PrintedFormulas formulas;
    for (const GridAxis axis : gridAxes) {
        for (const DSGroupSubtotalInfo& level : crossTabInfo.groups[axis]) formulas.addGroup(level.options);
    }
    formulas.addSummaries(*crossTabInfo.summaries);
    CountedPtr<DSCrossTabGrid> built;
    const ErrorNumber error = totalCrossTab(crossTabInfo, built, [&](const PrintedRecords::Visit& visit) {
        // The range is given in print order, not in numbers of the data view. For Oslo in the
        // example of totaller.h, it begins at index 1 and has 2 records.
        return records.walk(group->firstRecord(), group->recordCount(), formulas.inOrder(), visit);
    });
    grid = built;
    return error;
}

}  // namespace varnock
