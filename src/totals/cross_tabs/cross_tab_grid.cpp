/*
 * Keeps the cells of a cross-tab sparsely, as one list for each row sorted by column, and finds
 * them by binary search. A lookup that meets no cell gets a zero or null, depending on what the
 * summary computes. Percentages replace the stored values in place, in a pass that runs backwards
 * so that it meets totals before their parts.
 */
#include "totals/cross_tabs/cross_tab_grid.h"

#include <limits>
#include <ranges>

#include "fields/definitions/summary_field.h"
#include "rows/values/field_values.h"

namespace varnock {

namespace {

// The kinds of percentages: of the total of an outer row, or of an outer column.
constexpr DWORD percentageOfOuterRow = 1;
constexpr DWORD percentageOfOuterColumn = 2;

// Replaces a cell's value by its percentage of `whole`. If the cell is on the level that counts as 100%, its
// own value becomes `whole` first, so callers must visit totals before their parts.
void makePercentage(DSSummaryValues& values, WORD summary, WORD level, double& whole) {
    const DSSummaryInfo& info = (*values.infos())[summary];
    const WORD wholeLevel = info.summaryField()->percentageOfLevel();
    const void* value = values.getValueSlotAt(summary);
    const double part = value ? fieldValueToDouble(info.resultType(), value) : 0;
    // An empty value also counts as a new whole, of 0. Otherwise the parts would be compared with
    // the total of the group visited before.
    if (level == wholeLevel) whole = part;
    if (!value) return;
    // Levels outside the whole show 100. Inside, a part of 50 in a whole of 200 gives 25, and a
    // whole of 0 gives 0 instead of a division by zero.
    const double percent = level < wholeLevel ? 100 : whole != 0 ? part * 100 / whole : 0;
    if (isIntegerType(info.resultType())) {
        constexpr double largest = std::numeric_limits<LONG>::max();
        // Clamped first, because converting a double beyond the range of LONG is undefined. The
        // cast cuts decimals: 66.7 becomes 66.
        const auto truncated = static_cast<LONG>(std::clamp(percent, -largest, largest));
        values.setValue(summary, &truncated);
    } else {
        // Numbers are stored times 100, so 25 percent is stored as 2500.
        const double engineNumber = percent * 100;
        values.setValue(summary, &engineNumber);
    }
}

// Returns the value of an empty cell: 0 for sums, counts and percentages. Averages, maximums and others are
// null.
const void* valueOfNothing(const RDFieldDefinition& summaryField) {
    // Static, because callers get a pointer to it. It is a double, so it is returned only for
    // numeric types.
    static constexpr double zero = 0;
    const auto* summary = objectCast<const RDSummaryFieldDefinitionBase>(&summaryField);
    const bool isZero = summary && (summary->operation() == QVSummaryType::sum ||
                                    isCount(summary->operation()) || summary->isAnyPercentage());
    return isZero && isNumericType(summary->valueType()) ? &zero : nullptr;
}

}  // namespace

DSCrossTabGrid::DSCrossTabGrid(RDGridObject& crossTab, const DSSummaryInfoList& summaries,
                               PerAxis<std::vector<DSGridHeaderNode>> headers, std::vector<Row> rows)
    : DSValueGrid(crossTab), summaries_(&summaries), rows_(std::move(rows)) {
    // `headers_` is inherited and so can't be set in the initializer list. It must be in place
    // before the tree is rebuilt.
    headers_ = std::move(headers);
    rebuildTree();
}

const DSSummaryValues* DSCrossTabGrid::findCell(WORD row, WORD column) const noexcept {
    // Finds the first cell at or after the column, which may be another one: with cells in columns
    // 1 and 4, a search for 3 stops at 4 and gives null. `row` must be a valid index.
    const auto found = std::ranges::lower_bound(rows_[row], column, {}, &Cell::column);
    return found != rows_[row].end() && found->column == column ? &found->values : nullptr;
}

const void* DSCrossTabGrid::getValueSlot(WORD row, WORD column, const RDFieldDefinition& summaryField) const {
    const DSSummaryValues* values = findCell(row, column);
    if (!values) return valueOfNothing(summaryField);
    const std::optional<WORD> index = summaries_->findSummaryIndex(summaryField);
    // A summary of another result type gives null, because the caller reads the slot as the
    // field's own type.
    return index && (*summaries_)[*index].resultType() == summaryField.valueType()
               ? values->getValueSlotAt(*index)
               : nullptr;
}

void DSCrossTabGrid::computePercentages() {
    for (WORD summary = 0; summary < summaries_->size(); ++summary) {
        const DSSummaryInfo& info = (*summaries_)[summary];
        const DWORD kind = info.summaryField() ? info.summaryField()->crossTabPercentageKind() : 0;
        if ((kind != percentageOfOuterRow && kind != percentageOfOuterColumn) ||
            !isNumericType(info.resultType()))
            continue;
        // Rows are the outer loop, so wholes from outer rows must be remembered for each column,
        // while `wholeOfRow` starts anew in each row.
        std::vector<double> wholeOfColumn(getColumnCount());
        // Totals are stored after their parts, so both loops run backwards. With three rows the
        // order is 2, 1, 0.
        for (WORD row = getRowCount(); row-- > 0;) {
            double wholeOfRow = 0;
            for (Cell& cell : rows_[row] | std::views::reverse) {
                if (kind == percentageOfOuterRow) {
                    makePercentage(cell.values, summary, headers_.rows[row].level,
                                   wholeOfColumn[cell.column]);
                } else {
                    makePercentage(cell.values, summary, headers_.columns[cell.column].level, wholeOfRow);
                }
            }
        }
    }
}

}  // namespace varnock
