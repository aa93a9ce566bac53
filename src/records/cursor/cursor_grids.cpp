// The grids of cross-tabs, charts and maps, for the group of a cursor's current record.
#include <algorithm>

#include "fields/definitions/formula_field.h"
#include "foundation/errors/error_chain.h"
#include "model/analysis/analysis_object.h"
#include "model/grids/cross_tab_object.h"
#include "records/cursor/printing_moment.h"
#include "records/cursor/record_cursor.h"
#include "records/cursor/running_totals.h"
#include "records/instances/olap_instance.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "totals/chart_values/value_grid_builder.h"
#include "totals/cross_tabs/value_grid.h"
#include "totals/grid_stores/cross_tab_grid_manager.h"

namespace varnock {

namespace {

constexpr ErrorNumber printTimeFormulasFailed{29737};

// The records as they are printed. They are read with a separate cursor, so that the original one doesn't
// move.
class RecordsAsPrinted final : public PrintedRecords, private RunningTotalSource {
public:
    // The new cursor reads from the record holder and not from the origin's own source, which may
    // be a drill-down. Record numbers in this class therefore count in the holder, and numbers of
    // the origin must go through `mapRecordNumber` before they are compared.
    explicit RecordsAsPrinted(RecordCursor& origin)
        : origin_(origin), cursor_(origin.dataSource()->recordHolder()) {}

    ErrorNumber walk(DWORD firstIndex, DWORD count, std::span<RDFormulaFieldDefinition* const> formulas,
                     const Visit& visit) override {
        // Saves the variables and restores them at the end, because the formulas are evaluated again when the
        // records are printed.
        CountedPtr<FLFormulaVariableSet> variables;
        ErrorNumber error =
            origin_.snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, variables);
        if (!error) error = seekTo(firstIndex);
        // The limit applies to record numbers, not to visits. With `firstIndex` 10 and `count` 3,
        // the walk ends at record 13; if `seekTo` lands on 12, because the group selection drops
        // 10 and 11, only 12 is visited.
        while (!error && !cursor_.isAtEnd() && cursor_.getCurrentRecordNumber() - firstIndex < count) {
            error = visitCurrent(formulas, visit);
            if (!error) error = cursor_.next();
        }
        return error ? error : origin_.restoreFormulaVariables(variables.get());
    }

private:
    ErrorNumber seekTo(DWORD index) {
        DSDataSourceBase& holder = *cursor_.dataSource();
        const bool isAtOrigin =
            origin_.dataSource()->mapRecordNumber(origin_.getCurrentRecordNumber()) == index;
        // Finds the first record from `index` on that the group selection keeps.
        DSRecordValueCache first;
        // Holds a reference for this local object, so that a reference taken and released during
        // the call can't bring its count back to zero.
        first.addRef();
        if (ErrorNumber error =
                holder.fetchRecord({.record = index, .applyGroupSelection = true}, first, nullptr))
            return error;
        ReadPosition position;
        // Takes the number of the record that was found, which can be higher than `index`. The
        // counter continues the origin's if both stand at the same record, so that record numbers
        // agree with the printed ones.
        position.current = {static_cast<LONG>(first.recordNumber), first.marks};
        position.recordCounter = isAtOrigin ? origin_.getPosition().recordCounter : index;
        if (ErrorNumber error = cursor_.seek(position)) return error;
        // Running totals depend on the records before this one. The origin's are right only if the
        // walk starts at its current record; otherwise they are started for the new position.
        if (!isAtOrigin || !origin_.runningTotals()) return cursor_.startRunningTotals();
        cursor_.setRunningTotals(origin_.runningTotals());
        return errors::none;
    }

    // Evaluates the print-time formulas before the visit, because the visitor reads their values
    // from the record. Formulas in other areas, or without a slot, are skipped.
    ErrorNumber visitCurrent(std::span<RDFormulaFieldDefinition* const> formulas, const Visit& visit) {
        DSRecordValueCache& record = *cursor_.currentRecord();
        for (const RDFormulaFieldDefinition* formula : formulas) {
            const FieldSlot* slot = record.layout().find(*formula);
            if (!slot || slot->area != RecordArea::printTime) continue;
            if (ErrorNumber error = record.evaluateFormula(*slot, &cursor_))
                return setError(printTimeFormulasFailed, error);
        }
        // Running totals aren't read from the record: the wrapper asks this object for them, and
        // `getRunningTotal` answers from the walking cursor, so they belong to the visited record
        // and not to the origin's.
        DSTotallerRecordValueCache withTotals(record, *this);
        withTotals.addRef();
        return visit(withTotals);
    }

    ErrorNumber getRunningTotal(const RDFieldDefinition& field, const void*& value) override {
        return cursor_.getValue(RecordPlace::current, field, value);
    }

    RecordCursor& origin_;
    RecordCursor cursor_;
};

// Returns the key under which the grid is stored; none if it must not be stored.
ErrorNumber makeKeptGridKey(DSDataSourceBase& source, DWORD record, const RDCrossTabObject& crossTab,
                            std::optional<CrossTabGridKey>& key) {
    DSDataSource& holder = source.recordHolder();
    // Leaves the key unset while data is still incomplete, so that the caller neither looks for a
    // grid nor stores one.
    if (!holder.isDataComplete()) return errors::none;
    std::optional<TotallerGroup> group;
    if (ErrorNumber error = holder.getGroupAt(crossTab.getAreaGroupLevel(), record, group); error || !group)
        return error;
    // The group's first record stands for the whole group: if it begins at record 40, each of its
    // records gives the number 40. A drill-down at level 2 with offset 40 then has the numbers 40,
    // 2, 40.
    key = {holder.handle(), {static_cast<LONG>(group->firstRecord())}};
    // Adds the drill-down's group to the key, because a drill-down counts records and running totals from its
    // own beginning.
    if (&source != &holder) {
        key->groupNumbers.push_back(source.getDrillDownLevel());
        key->groupNumbers.push_back(static_cast<LONG>(source.getRecordOffset()));
    }
    return errors::none;
}

}  // namespace

// Looks for a stored grid of the current group and builds one if there is none. An empty `grid`
// without an error means that there is nothing to show: no source, no such group at this record,
// or no totaller.
ErrorNumber RecordCursor::getCrossTabGrid(RDCrossTabObject& crossTab, CountedPtr<DSValueGrid>& grid) {
    grid.reset();
    if (!source_ || !isInGroup(crossTab.getAreaGroupLevel())) return errors::none;
    DSDataSource& holder = source_->recordHolder();
    const DWORD record = source_->mapRecordNumber(getCurrentRecordNumber());
    // The group has to be complete before its totals are used. This must also come before the key
    // is made, as `makeKeptGridKey` gives none for incomplete data.
    if (ErrorNumber error = holder.completeGroup(crossTab.getAreaGroupLevel(), record, nullptr)) return error;
    DSTotaller* totaller = source_ ? holder.getTotaller() : nullptr;
    if (!totaller) return errors::none;
    if (crossTab.testDefinitionFields()) return totaller->getCrossTabGrid(record, crossTab, grid);

    std::optional<std::vector<LONG>> moment;
    std::optional<CrossTabGridKey> group;
    ErrorNumber error = describePrintingMoment(crossTab, *this, moment);
    // If the moment can't be described, no key is made, and the grid is built again on each call.
    if (!error && moment) error = makeKeptGridKey(*source_, record, crossTab, group);
    if (error) return error;
    std::optional<CrossTabGridKey> key = group;
    DSCrossTabGridManager& kept = holder.getDataSourceManager().getCrossTabGridManager();
    if (key) {
        // For a group key of 40 and a moment of 7, 9, the full key is 40, 7, 9. `group` keeps the
        // shorter key, which is needed below to remove the grids of other moments. With an empty
        // moment both keys are equal and there are no such grids.
        key->groupNumbers.insert(key->groupNumbers.end(), moment->begin(), moment->end());
        grid = kept.findGrid(crossTab, *key);
        if (grid) return errors::none;
        // Removes the group's previous grid, because it was computed with earlier values of variables or
        // special fields.
        if (!moment->empty()) kept.removeGridsBelow(crossTab, *group);
    }
    RecordsAsPrinted records(*this);
    // Stores the grid only after it was built without an error, so that later calls can't find a
    // partial one.
    if (ErrorNumber failure = totaller->buildCrossTabGrid(record, crossTab, records, grid)) return failure;
    if (key && source_) kept.addGrid(crossTab, *key, grid);
    return errors::none;
}

ErrorNumber RecordCursor::fillValueGrid(DSGridValueBase& grid) {
    // Grids of a cube are filled from the members of the current slice and need no totaller, so
    // this case comes first. The cast below relies on the owner having an OLAP value grid
    // definition.
    if (const RDOlapGridObject* ofCube = grid.getOwner() ? findOlapGridOf(*grid.getOwner()) : nullptr) {
        OlapSliceMembers members;
        if (ErrorNumber error = readSliceMembers(*this, *ofCube, members)) return error;
        return fillChartValueGrid(
            static_cast<RDOlapValueGridDefinition&>(*grid.getOwner()->getValueGridDefinition()), members,
            grid);
    }
    DSTotaller* totaller = source_ ? source_->recordHolder().getTotaller() : nullptr;
    // Without a totaller the grid is left as it was, and this isn't an error.
    if (!totaller) return errors::none;
    RecordsAsPrinted records(*this);
    return buildValueGrid(*totaller, source_->mapRecordNumber(getCurrentRecordNumber()), records, grid);
}

}  // namespace varnock
