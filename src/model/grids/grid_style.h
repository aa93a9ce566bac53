// The switches and lines of a grid.
#pragma once

#include <optional>
#include <vector>

#include "fields/formats/format_types.h"
#include "foundation/drawing/logical_font.h"
#include "model/grids/grid_axis.h"
#include "model/grids/grid_lines.h"

namespace varnock {

// How a new element of a grid looks. What is left out is as for any new object.
struct GridElementLook {
    LogicalFontPtr font{};
    COLORREF colour = 0;
    std::optional<QVAlignment> alignment{};
};

struct GridLevelFormat {
    GridElementLook header{};
    GridElementLook totalHeader{};
};

// Whoever changes what takes room has the grid compute its layout afterwards.
struct RDGridStyle {
    static constexpr LONG widthNotSet = -1;

    // Hosts switch `showGrid` and `gridLinesTakeSpace` together.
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

    // --- For elements that are made from now on; these aren't saved. The entries of an axis fall into three
    // classes: the first, the second, and all further ones.
    static constexpr std::size_t entryClasses = 3;
    PerAxis<std::vector<GridLevelFormat>> levelFormats;
    // By the class of the row, then by that of the column.
    std::vector<GridElementLook> cellFormats;

    GridLevelFormat getLevelFormat(GridAxis axis, std::size_t entry) const {
        const std::size_t index = std::min(entry, entryClasses - 1);
        return index < levelFormats[axis].size() ? levelFormats[axis][index] : GridLevelFormat{};
    }
    GridElementLook getCellFormatFor(std::size_t row, std::size_t column) const {
        const std::size_t index =
            std::min(row, entryClasses - 1) * entryClasses + std::min(column, entryClasses - 1);
        return index < cellFormats.size() ? cellFormats[index] : GridElementLook{};
    }

    // --- Only for cross-tabs.
    // The grand totals of the rows stand in a column, those of the columns in a row.
    bool suppressRowGrandTotals = false;
    bool suppressColumnGrandTotals = false;
    // Of the grand total's header when row labels are indented; the columns' width is used only after a
    // pivot.
    PerAxis<LONG> totalHeaderWidth{widthNotSet, widthNotSet};
    bool showSummaryLabels = false;

    // The row, or the column, that holds grand totals.
    bool suppressesGrandTotalLine(GridAxis axis) const noexcept {
        return axis == GridAxis::rows ? suppressColumnGrandTotals : suppressRowGrandTotals;
    }
    void pivot() noexcept {
        suppressEmpty.swapAxes();
        totalsFirst.swapAxes();
        levelFormats.swapAxes();
        lines.swapRowsAndColumns();
        std::swap(suppressRowGrandTotals, suppressColumnGrandTotals);
        if (indentRowLabels) totalHeaderWidth.swapAxes();
    }
};

}  // namespace varnock
