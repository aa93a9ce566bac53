// The options and lines of a grid.
#pragma once

#include <optional>
#include <vector>

#include "fields/formats/format_types.h"
#include "foundation/drawing/logical_font.h"
#include "model/grids/grid_axis.h"
#include "model/grids/grid_lines.h"

namespace varnock {

// The look of a new element in a grid. Missing values are as for any new object.
struct GridElementLook {
    LogicalFontPtr font{};
    COLORREF colour = 0;
    std::optional<QVAlignment> alignment{};
};

struct GridLevelFormat {
    GridElementLook header{};
    GridElementLook totalHeader{};
};

// The options of a grid, its lines, and the look of new elements. After changing a size, callers must call
// the grid's `computeLayout`.
struct RDGridStyle {
    static constexpr LONG widthNotSet = -1;

    // Hosts switch `showGrid` and `gridLinesTakeSpace` together.
    bool showGrid = true;
    bool gridLinesTakeSpace = true;
    bool repeatRowLabels = false;
    bool keepColumnsTogether = true;
    PerAxis<bool> suppressEmpty;
    // Whether totals come before the rows or columns that they sum up.
    PerAxis<bool> totalsFirst;
    // Whether all row headers share one column, with each level indented.
    bool indentRowLabels = false;
    LONG rowLabelIndent = 720;
    GridLineSet lines;
    LONG keptValue = 0;  // not used, but stored for other readers of reports and pages

    // --- The look of new elements, which is not saved.
    // The first entry of an axis has a look of its own, the second another one, and all further entries share
    // a third.
    static constexpr std::size_t entryClasses = 3;
    PerAxis<std::vector<GridLevelFormat>> levelFormats;
    // Three looks for the cells of the first row: in the first, the second and any further column. Then three
    // for the second row, and three for all further rows.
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
    // Whether to leave out the column with the grand totals of the rows, or the row with those of the
    // columns.
    bool suppressRowGrandTotals = false;
    bool suppressColumnGrandTotals = false;
    // The width of the grand total's header if row labels are indented. Only `rows` is used; `columns` stores
    // the width that a pivot puts into `rows`.
    PerAxis<LONG> totalHeaderWidth{widthNotSet, widthNotSet};
    bool showSummaryLabels = false;

    // Whether the row or the column that contains grand totals is suppressed.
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
