// The geometry of a piece, which is the part of a grid on one sheet of paper. Lengths are in twips from the
// piece's corner.
//
// Rows and columns are treated alike; both are called bands. "Along" an axis is the direction in which its
// bands follow each other, which is down for rows. "Across" it is the direction from its headings to the
// cells.
#pragma once

#include <span>
#include <vector>

#include "model/grids/grid_axis.h"

namespace varnock {

class RDGridGroup;
class RDGridObject;
class RDReportObject;
struct DSGridHeaderNode;

// The grid lines of one axis. Each member is the number of a line in the namespace `grid_line`.
struct GridAxisLines {
    WORD betweenBands;
    WORD afterBands;
    WORD betweenHeadings;
    WORD betweenLevels;
    // The edges around the headings. The inside edge is next to the cells; `beforeHeadings` and
    // `afterHeadings` are at the first and the last row or column.
    WORD outsideHeadings;
    WORD insideHeadings;
    WORD beforeHeadings;
    WORD afterHeadings;
    // The lines beside the grand total.
    WORD totalInCells;
    WORD totalInHeadings;
};
const GridAxisLines& linesOf(GridAxis axis) noexcept;

struct GridSpan {
    LONG begin = 0;
    LONG end = 0;
};
constexpr RECT gridRect(GridAxis axis, GridSpan along, GridSpan across) noexcept {
    return axis == GridAxis::rows ? RECT{across.begin, along.begin, across.end, along.end}
                                  : RECT{along.begin, across.begin, along.end, across.end};
}
constexpr RECT movedToCorner(const RECT& rect, POINT corner) noexcept {
    return {rect.left + corner.x, rect.top + corner.y, rect.right + corner.x, rect.bottom + corner.y};
}

// One row or column of cells.
struct PFGridBand {
    const DSGridHeaderNode* header;
    const RDGridGroup* group;
    GridSpan along;
};

// The first and last row or column that a cell spans, counted in the whole table with its headings.
struct GridLineNumbers {
    WORD first = 0;
    WORD last = 0;
};

struct PFGridHeadingCell {
    enum class Role : BYTE {
        // The name of a group, or the caption of a total.
        label,
        // In an OLAP grid, the empty cell beside a member's label, where deeper members have their labels.
        // Forms one box with the label.
        bare,
        // The names of the summaries of one row or column, which form one box.
        firstSummaryLabel,
        laterSummaryLabel,
        // The background of an indented label, which itself has neither colour nor edges.
        filler,
        indentedLabel
    };

    Role role = Role::label;
    GridAxis axis = GridAxis::rows;
    const DSGridHeaderNode* header = nullptr;
    COLORREF backColor = 0;
    GridSpan along;
    GridSpan across;
    PerAxis<GridLineNumbers> lines;
    // The text or field that the cell shows, or null, and its bounds.
    RDReportObject* design = nullptr;
    RECT objectBounds;

    RECT rect() const noexcept { return gridRect(axis, along, across); }
};

// A grid line and the strip that it fills. The strip of a hairline has no thickness.
struct PFGridLine {
    WORD line;
    RECT strip;
};

struct GridPiece {
    // Creates a piece without rows and columns. `headingGrowth` makes the headings of columns higher than
    // designed.
    GridPiece(const RDGridObject& design, bool withRowHeadings, std::vector<LONG> headingGrowth = {});

    // Appends a row or column. Returns false if it would end beyond the limit. `growth` makes it thicker than
    // designed.
    bool addBand(const DSGridHeaderNode& header, GridLength limit, LONG growth = 0);
    // Returns the span of all rows or all columns.
    GridSpan cells(GridAxis axis) const noexcept;
    SIZE size() const;
    // Returns the number of the row or column in the whole table with its headings.
    WORD lineOfBand(GridAxis axis, std::size_t band) const;
    // Returns null if the grand total isn't in this piece.
    const PFGridBand* findGrandTotal(GridAxis axis) const;
    bool showsHeadings(GridAxis axis) const noexcept { return axis == GridAxis::columns || hasRowHeadings; }

    // Adds the heading cells once all bands are added (grid_headings.cpp).
    void buildHeadings();
    // Returns the lines in drawing order (grid_strokes.cpp).
    std::vector<PFGridLine> collectLines() const;

    const RDGridObject* grid;
    bool hasRowHeadings;
    std::vector<LONG> headingGrowth;  // how much higher than designed the column headings of each level are
    // Where the first row and the first column begin.
    PerAxis<LONG> origin;
    PerAxis<std::vector<PFGridBand>> bands;
    std::vector<PFGridHeadingCell> headings;
};

}  // namespace varnock
