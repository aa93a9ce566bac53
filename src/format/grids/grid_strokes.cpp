// The positions of a piece's lines. Each line is above or to the left of the edge that it marks, and extends
// over the lines that it meets, so that corners are closed.
#include "format/grids/grid_piece.h"
#include "model/grids/grid_object.h"

namespace varnock {

namespace {

// Collects the lines of one axis of a piece. The spans are copied on construction, so all bands
// must have been added by then. The piece and the vector are only referenced and must outlive the
// collector.
class StrokeCollector {
public:
    StrokeCollector(const GridPiece& piece, GridAxis axis, std::vector<PFGridLine>& strokes)
        : piece_(piece),
          axis_(axis),
          lines_(linesOf(axis)),
          along_(piece.cells(axis)),
          across_(piece.cells(otherAxis(axis))),
          strokes_(strokes) {}

    void addSeparators() {
        for (const PFGridBand& band : piece_.bands[axis_]) {
            // Compares addresses to skip the first band. The edge before it is the inside edge of
            // the other axis's headings, which addFrame adds.
            if (&band != &piece_.bands[axis_].front())
                addBefore(lines_.betweenBands, band.along.begin, across_);
        }
    }

    void addHeadingEdges() {
        using Role = PFGridHeadingCell::Role;
        if (!piece_.grid->style().showGrid) return;
        const LONG outside = width(lines_.outsideHeadings);
        const LONG inside = across_.begin - width(lines_.insideHeadings);
        for (const PFGridHeadingCell& cell : piece_.headings) {
            if (cell.axis != axis_ || cell.role == Role::indentedLabel) continue;
            // The line reaches over the level lines on both sides, but not past the outermost or
            // innermost level, where the frame is. With an outside line and level lines of 20, a
            // cell from 320 gets a strip from 300, and a cell from 20 one from 20.
            const LONG before = cell.across.begin > outside ? width(lines_.betweenLevels) : 0;
            const LONG behind = cell.across.end < inside ? width(lines_.betweenLevels) : 0;
            // The first heading has the frame before it, and a later summary label shares a box
            // with the label before it, so neither gets a line here.
            if (cell.along.begin > along_.begin && cell.role != Role::laterSummaryLabel) {
                addBefore(lines_.betweenHeadings, cell.along.begin,
                          {cell.across.begin - before, cell.across.end + behind});
            }
            if (cell.across.begin > outside && cell.role != Role::bare)
                add(lines_.betweenLevels, cell.along, {cell.across.begin - before, cell.across.begin});
        }
    }

    void addFrame() {
        const GridSpan whole{along_.begin - width(lines_.beforeHeadings),
                             along_.end + width(lines_.afterHeadings)};
        // Only the edges around the headings depend on their being shown. The inside edge and the
        // closing line also frame the cells, so a piece without row headings keeps them.
        if (piece_.showsHeadings(axis_)) {
            add(lines_.beforeHeadings, {whole.begin, along_.begin}, {0, across_.begin});
            add(lines_.afterHeadings, {along_.end, whole.end}, {0, across_.begin});
            add(lines_.outsideHeadings, whole, {0, width(lines_.outsideHeadings)});
        }
        add(lines_.insideHeadings, whole, {across_.begin - width(lines_.insideHeadings), across_.begin});
        add(lines_.afterBands, {along_.end, along_.end + width(lines_.afterBands)}, acrossWithFrame());
    }

    void addGrandTotalSeparators() {
        const PFGridBand* const total = piece_.findGrandTotal(axis_);
        const std::vector<PFGridBand>& bands = piece_.bands[axis_];
        if (!total || bands.size() < 2) return;
        // The line goes between the total and its neighbour. With bands from 500, 760 and 1020, a
        // leading total gives the edge 760 and a trailing one 1020. A single band has no
        // neighbour, hence the test above.
        const LONG edge = (total == &bands.front() ? bands[1] : *total).along.begin;
        addBefore(lines_.totalInCells, edge, acrossWithFrame());
        if (piece_.showsHeadings(axis_)) addBefore(lines_.totalInHeadings, edge, {0, across_.begin});
    }

private:
    LONG width(WORD line) const { return piece_.grid->getGridLineWidth(line); }
    GridSpan acrossWithFrame() const {
        return {across_.begin - width(lines_.insideHeadings),
                across_.end + width(linesOf(otherAxis(axis_)).afterBands)};
    }
    void add(WORD line, GridSpan along, GridSpan across) {
        if (piece_.grid->isGridLineShown(line)) strokes_.push_back({line, gridRect(axis_, along, across)});
    }
    // The strip ends at the edge, in the gap that addBand left before the band: an edge of 760 and
    // a width of 20 give 740 to 760.
    void addBefore(WORD line, LONG edge, GridSpan across) { add(line, {edge - width(line), edge}, across); }

    const GridPiece& piece_;
    GridAxis axis_;
    const GridAxisLines& lines_;
    // The span of all rows or columns of `axis_`, and that of the other axis.
    GridSpan along_;
    GridSpan across_;
    std::vector<PFGridLine>& strokes_;
};

}  // namespace

std::vector<PFGridLine> GridPiece::collectLines() const {
    std::vector<PFGridLine> strokes;
    for (const auto step : {&StrokeCollector::addSeparators, &StrokeCollector::addHeadingEdges,
                            &StrokeCollector::addFrame, &StrokeCollector::addGrandTotalSeparators}) {
        // Each step is done for both axes before the next one begins. The separators of the grand
        // total therefore come last and are drawn over the ordinary separators at the same edge.
        for (const GridAxis axis : gridAxes) (StrokeCollector(*this, axis, strokes).*step)();
    }
    return strokes;
}

}  // namespace varnock
