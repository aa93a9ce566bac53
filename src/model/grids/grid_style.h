// The switches and lines of a grid.
#pragma once

#include "model/grids/grid_axis.h"
#include "model/grids/grid_lines.h"

namespace varnock {

// Whoever changes what takes room has the grid compute its layout afterwards.
struct RDGridStyle {
    static constexpr LONG widthNotSet = -1;

    // Hosts switch both together.
    bool showGrid = true;
    bool gridLinesTakeSpace = true;
    bool repeatRowLabels = false;
    bool keepColumnsTogether = true;
    PerAxis<bool> suppressEmpty;
    // Totals stand before what they sum up.
    PerAxis<bool> totalsFirst;
    // All row headers share one column, each level indented.
    bool indentRowLabels = false;
    LONG rowLabelIndent = 720;
    GridLineSet lines;
    LONG keptValue = 0;  // for other readers of reports and pages

    // --- Only for cross-tabs.
    // The grand totals of the rows stand in a column, those of the columns in a row.
    bool suppressRowGrandTotals = false;
    bool suppressColumnGrandTotals = false;
    // Of the grand total's header when row labels are indented; that of the columns waits for a pivot.
    PerAxis<LONG> totalHeaderWidth{widthNotSet, widthNotSet};
    bool showSummaryLabels = false;

    // The row, or the column, that holds grand totals.
    bool suppressesGrandTotalLine(GridAxis axis) const noexcept {
        return axis == GridAxis::rows ? suppressColumnGrandTotals : suppressRowGrandTotals;
    }
    void pivot() noexcept {
        suppressEmpty.swapAxes();
        totalsFirst.swapAxes();
        lines.swapRowsAndColumns();
        std::swap(suppressRowGrandTotals, suppressColumnGrandTotals);
        if (indentRowLabels) totalHeaderWidth.swapAxes();
    }
};

}  // namespace varnock
