// The geometry of as much of a grid as stands on one sheet. Lengths are twips from the piece's corner.
//
// Rows and columns are treated alike. "Along" an axis is the way in which its bands follow each other, down
// for rows; "across" it leads from its headings into the cells.
#pragma once

#include <span>
#include <vector>

#include "model/grids/grid_axis.h"

namespace varnock {

class RDGridGroup;
class RDGridObject;
class RDReportObject;
struct DSGridHeaderNode;

// The lines that belong to an axis, by their numbers in grid_line.
struct GridAxisLines {
    WORD betweenBands;
    WORD afterBands;
    WORD betweenHeadings;
    WORD betweenLevels;
    // The sides of the headings: two across the axis, two along it.
    WORD outsideHeadings;
    WORD insideHeadings;
    WORD beforeHeadings;
    WORD afterHeadings;
    // Beside the grand total.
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

// The first and the last of the table's rows or columns that something covers; headings count too.
struct GridLineNumbers {
    WORD first = 0;
    WORD last = 0;
};

struct PFGridHeadingCell {
    enum class Role : BYTE {
        // The name of a group, or the caption of a total.
        label,
        // In an OLAP grid, the place beside a member's label where deeper members have theirs. It forms one
        // box with the label.
        bare,
        // The name of a summary. The first of a band and the later ones form one box.
        firstSummaryLabel,
        laterSummaryLabel,
        // Behind an indented label, which has neither colour nor edges of its own.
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
    // What it shows, if anything, and where.
    RDReportObject* design = nullptr;
    RECT objectBounds;

    RECT rect() const noexcept { return gridRect(axis, along, across); }
};

// The strip that a line fills; that of a hair line has no thickness.
struct PFGridLine {
    WORD line;
    RECT strip;
};

struct GridPiece {
    // Without bands yet. The growth makes the headings of columns higher than designed; none where it is
    // empty.
    GridPiece(const RDGridObject& design, bool withRowHeadings, std::vector<LONG> headingGrowth = {});

    // Appends a band if it ends at the limit or before. `growth` makes it thicker than designed.
    bool addBand(const DSGridHeaderNode& header, GridLength limit, LONG growth = 0);
    // Along the axis, from the first band to the last.
    GridSpan cells(GridAxis axis) const noexcept;
    SIZE size() const;
    // The number of the band among the table's rows or columns, headings included.
    WORD lineOfBand(GridAxis axis, std::size_t band) const;
    // None when it isn't in this piece.
    const PFGridBand* findGrandTotal(GridAxis axis) const;
    bool showsHeadings(GridAxis axis) const noexcept { return axis == GridAxis::columns || hasRowHeadings; }

    // Once the bands are complete (grid_headings.cpp).
    void buildHeadings();
    // In the order in which they are drawn (grid_strokes.cpp).
    std::vector<PFGridLine> collectLines() const;

    const RDGridObject* grid;
    bool hasRowHeadings;
    std::vector<LONG> headingGrowth;  // by level
    // Where the first band of each axis begins.
    PerAxis<LONG> origin;
    PerAxis<std::vector<PFGridBand>> bands;
    std::vector<PFGridHeadingCell> headings;
};

}  // namespace varnock
