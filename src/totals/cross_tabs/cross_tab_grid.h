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
    // The cells that have records, sorted by column.
    using Row = std::vector<Cell>;

    // Headers and rows must be in stored order (see `DSValueGrid`), and the cells' values frozen
    // (`DSSummaryValues::freeze`).
    DSCrossTabGrid(RDGridObject& crossTab, const DSSummaryInfoList& summaries,
                   PerAxis<std::vector<DSGridHeaderNode>> headers, std::vector<Row> rows);

    const DSSummaryInfoList& summaries() const noexcept { return *summaries_; }
    const Row& cellsOfRow(WORD row) const noexcept { return rows_[row]; }
    // Returns null for an empty cell.
    const DSSummaryValues* findCell(WORD row, WORD column) const noexcept;

    bool hasCell(WORD row, WORD column) const override { return findCell(row, column) != nullptr; }
    const void* getValueSlot(WORD row, WORD column, const RDFieldDefinition& summaryField) const override;

    // Replaces the values of summaries that are shown as percentages of a row's or column's total. Must be
    // called only once, after the grid has been totalled.
    void computePercentages();

private:
    CountedPtr<const DSSummaryInfoList> summaries_;
    std::vector<Row> rows_;
};

}  // namespace varnock
