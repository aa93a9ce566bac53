/*
 * Lays out the rows and columns of one piece of a grid. The constructor fixes where the cells
 * begin, and addBand then appends bands in their final order, each placed behind the last, until
 * one doesn't fit. Spans and sizes are derived from `origin` and `bands`, so they change with each
 * band added.
 */
#include "format/grids/grid_piece.h"

#include <numeric>

#include "model/grids/grid_object.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

namespace {

// Extra room without which a hairline along the last edge would be outside the object.
constexpr LONG roomForHairLine = 20;

LONG closingRoom(const RDGridObject& grid, GridAxis axis) {
    const LONG width = grid.getGridLineWidth(linesOf(axis).afterBands);
    return width != 0 ? width : roomForHairLine;
}

}  // namespace

const GridAxisLines& linesOf(GridAxis axis) noexcept {
    using namespace grid_line;
    // The initializers are positional and all of one type, so they must follow the member order of
    // GridAxisLines; a swap would still compile. The set for rows is first.
    static constexpr PerAxis<GridAxisLines> lines{
        {betweenRows, cellsBottom, betweenRowHeaders, betweenRowHeaderLevels, rowHeadersLeft, rowHeadersRight,
         rowHeadersTop, rowHeadersBottom, firstOfGrandTotals + 2, firstOfGrandTotals + 3},
        {betweenColumns, cellsRight, betweenColumnHeaders, betweenColumnHeaderLevels, columnHeadersTop,
         columnHeadersBottom, columnHeadersLeft, columnHeadersRight, firstOfGrandTotals,
         firstOfGrandTotals + 1}};
    return lines[axis];
}

GridPiece::GridPiece(const RDGridObject& design, bool withRowHeadings, std::vector<LONG> growth)
    : grid(&design), hasRowHeadings(withRowHeadings), headingGrowth(std::move(growth)) {
    const SIZE extents = design.getPrintedHeaderExtents();
    // The start value makes std::accumulate add in GridLength; keptLength then turns the sum into
    // the LONG that `origin` holds.
    origin.rows = keptLength(
        std::accumulate(headingGrowth.begin(), headingGrowth.end(), std::max<GridLength>(extents.cy, 0)));
    // Without row headings, the cells still leave room for the line at their left edge, which
    // addFrame draws in that case too.
    origin.columns =
        withRowHeadings ? std::max<LONG>(extents.cx, 0) : design.getGridLineWidth(grid_line::rowHeadersRight);
}

bool GridPiece::addBand(const DSGridHeaderNode& header, GridLength limit, LONG growth) {
    const GridAxis axis = header.axis;
    const RDGridGroup* const group = header.getGroup(*grid);
    const LONG begin = bands[axis].empty() ? origin[axis]
                                           : bands[axis].back().along.end +
                                                 grid->getGridLineWidth(linesOf(axis).betweenBands);
    const GridLength end =
        GridLength{begin} + std::max<LONG>(thicknessOf(axis, group->lineSize()), 0) + growth;
    // Tested before the band is stored, so a refused band leaves the piece unchanged. With an
    // origin of 500, bands of 240 and lines of 20, the second band is 760 to 1000; with closing
    // room of 20 it needs a limit of at least 1020.
    if (end + closingRoom(*grid, axis) > limit) return false;
    bands[axis].push_back({&header, group, {begin, static_cast<LONG>(end)}});
    return true;
}

GridSpan GridPiece::cells(GridAxis axis) const noexcept {
    return {origin[axis], bands[axis].empty() ? origin[axis] : bands[axis].back().along.end};
}

SIZE GridPiece::size() const {
    SIZE whole{};
    for (const GridAxis axis : gridAxes)
        thicknessOf(axis, whole) = cells(axis).end + closingRoom(*grid, axis);
    return whole;
}

WORD GridPiece::lineOfBand(GridAxis axis, std::size_t band) const {
    // The headings of the other axis occupy the first lines: with two levels of column headings,
    // the first row of cells has the number 2.
    return static_cast<WORD>(grid->getHeaderLineCount(otherAxis(axis), true) + band);
}

const PFGridBand* GridPiece::findGrandTotal(GridAxis axis) const {
    if (bands[axis].empty() || !grid->hasGrandTotalEntries()) return nullptr;
    const PFGridBand& band = grid->style().totalsFirst[axis] ? bands[axis].front() : bands[axis].back();
    return band.header->level == 0 ? &band : nullptr;
}

}  // namespace varnock
