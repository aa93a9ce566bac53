// The computed values of a cross-tab for one group of the report.
#pragma once

#include "totals/cross_tabs/value_grid.h"
#include "totals/summaries/summary_values.h"

namespace varnock {

class DSCrossTabGrid final : public DSValueGrid {
public:
    struct Cell {
        WORD column;
        DSSummaryValues values;
    };
    // Only the cells that have records, by their columns.
    using Row = std::vector<Cell>;

    // Headers and rows in stored order; the cells are frozen.
    DSCrossTabGrid(RDGridObject& crossTab, const DSSummaryInfoList& summaries,
                   PerAxis<std::vector<DSGridHeaderNode>> headers, std::vector<Row> rows);

    const DSSummaryInfoList& summaries() const noexcept { return *summaries_; }
    const Row& cellsOfRow(WORD row) const noexcept { return rows_[row]; }
    // None for an empty cell.
    const DSSummaryValues* findCell(WORD row, WORD column) const noexcept;

    bool hasCell(WORD row, WORD column) const override { return findCell(row, column) != nullptr; }
    const void* getValueSlot(WORD row, WORD column, const RDFieldDefinition& summaryField) const override;

    // Once, for a grid that has just been totalled: makes percentages of the summaries that are shown as
    // parts of the total of a row or column.
    void computePercentages();

private:
    CountedPtr<const DSSummaryInfoList> summaries_;
    std::vector<Row> rows_;
};

}  // namespace varnock
