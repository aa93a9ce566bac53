// The grids of cross-tabs, for the group in which a cursor stands.
#include "fields/definitions/formula_field.h"
#include "foundation/errors/error_chain.h"
#include "model/grids/cross_tab_object.h"
#include "records/cursor/record_cursor.h"
#include "records/cursor/running_totals.h"
#include "records/source/data_source.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

namespace {

constexpr ErrorNumber printTimeFormulasFailed{29737};

// Walks with a cursor of its own, so that the one that asks stays where it is.
class RecordsAsPrinted final : public PrintedRecords, private RunningTotalSource {
public:
    explicit RecordsAsPrinted(RecordCursor& origin)
        : origin_(origin), cursor_(origin.dataSource()->recordHolder()) {}

    ErrorNumber walk(DWORD firstIndex, DWORD count, std::span<RDFormulaFieldDefinition* const> formulas,
                     const Visit& visit) override {
        // The formulas are evaluated again when the records are printed.
        CountedPtr<FLFormulaVariableSet> variables;
        ErrorNumber error =
            origin_.snapshotFormulaVariables(FLFormulaVariableSet::Mode::whilePrinting, variables);
        if (!error) error = seekTo(firstIndex);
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
        // The first record from there on that the group selection keeps.
        DSRecordValueCache first;
        first.addRef();
        if (ErrorNumber error =
                holder.fetchRecord({.record = index, .applyGroupSelection = true}, first, nullptr))
            return error;
        ReadPosition position;
        position.current = {static_cast<LONG>(first.recordNumber), first.marks.beginsGroup,
                            first.marks.beginLevel, first.marks.endsGroup, first.marks.endLevel};
        position.recordCounter = isAtOrigin ? origin_.getPosition().recordCounter : index;
        if (ErrorNumber error = cursor_.seek(position)) return error;
        if (!isAtOrigin || !origin_.runningTotals()) return cursor_.startRunningTotals();
        cursor_.setRunningTotals(origin_.runningTotals());
        return errors::none;
    }

    ErrorNumber visitCurrent(std::span<RDFormulaFieldDefinition* const> formulas, const Visit& visit) {
        DSRecordValueCache& record = *cursor_.currentRecord();
        for (const RDFormulaFieldDefinition* formula : formulas) {
            const FieldPlace* place = record.layout().find(*formula);
            if (!place || place->area != RecordArea::printTime) continue;
            if (ErrorNumber error = record.evaluateFormula(*place, &cursor_))
                return setError(printTimeFormulasFailed, error);
        }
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

}  // namespace

ErrorNumber RecordCursor::getCrossTabGrid(RDCrossTabObject& crossTab, CountedPtr<DSValueGrid>& grid) {
    grid.reset();
    if (!source_ || isAtEnd()) return errors::none;
    DSDataSource& holder = source_->recordHolder();
    const DWORD record = source_->mapRecordNumber(getCurrentRecordNumber());
    if (ErrorNumber error = holder.completeGroup(crossTab.getAreaGroupLevel(), record, nullptr)) return error;
    DSTotaller* totaller = source_ ? holder.getTotaller() : nullptr;
    if (!totaller) return errors::none;
    if (crossTab.testDefinitionFields()) return totaller->getCrossTabGrid(record, crossTab, grid);
    RecordsAsPrinted records(*this);
    return totaller->buildCrossTabGrid(record, crossTab, records, grid);
}

}  // namespace varnock
