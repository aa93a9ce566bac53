// Resizes an element of a grid, together with its row and column.
#include "model/grids/grid_layout.h"
#include "model/objects/field_object.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// An element isn't resized if its new width or height is at most this, in twips.
constexpr LONG tooSmallForElement = 60;

}  // namespace

// Works in two steps: the branch below sets new sizes for the element and whatever shares its row
// or column, then `layOut` places everything. A size at or below the minimum changes nothing but
// still returns true, since false is kept for elements that aren't in the grid.
bool GridLayout::resize(RDReportObject& element, const SIZE& size) {
    if (size.cx <= tooSmallForElement || size.cy <= tooSmallForElement) return true;
    ObjectPosition place;
    if (!grid_.locateObject(element, place)) return false;
    const auto [row, column, index, kind] = place.sub;
    RDGridGroup* const rowGroup = grid_.getEntry(GridAxis::rows, row);
    RDGridGroup* const columnGroup = grid_.getEntry(GridAxis::columns, column);
    // `getEntry` returns null past the end, so a header or label of a column has no row group here
    // and its column group is used. A cell needs both groups.
    RDGridGroup& group = rowGroup ? *rowGroup : *columnGroup;
    if (kind == ObjectPosition::none) {
        setCellThickness(*rowGroup, index, size.cy);
        setCellThickness(*columnGroup, index, size.cx);
    } else if (&element == group.headerObject()) {
        resizeHeader(group, size);
    } else if (&element == group.totalHeaderObject()) {
        resizeTotalHeader(group, size);
    } else {
        const auto label =
            std::ranges::find_if(group.labels_, [&](const auto& one) { return one.get() == &element; });
        // A label's position in `labels_` is also the number of the summary whose cell objects are
        // resized with it.
        resizeLabel(group, static_cast<WORD>(label - group.labels_.begin()), size);
    }
    layOut();
    return true;
}

// Gives one object, by its index in the cell, the same thickness in every cell of the group, so
// that the row or column stays even.
void GridLayout::setCellThickness(RDGridGroup& group, WORD object, LONG thickness) {
    for (RDGridCell* cell : group.cells_) cell->setThickness(group.axis(), object, thickness);
}

void GridLayout::fitCellsToHeight(RDGridGroup& row, LONG height) {
    if (row.cells_.empty()) return;
    const RDGridCell& first = *row.cells_.front();
    const auto lines = static_cast<GridLength>(first.objects_.getRowCount());
    for (WORD i = 0; i < lines; ++i) {
        // Two paddings lie between neighbouring lines and are taken off first. With a height of
        // 980, 3 lines and a padding of 20, each line gets (980 - 80) / 3 = 300. Without lines,
        // the loop never gets to this division.
        const GridLength share = (height - 2 * (lines - 1) * first.paddings().cy) / lines;
        if (share > tooSmallForElement) setCellThickness(row, i, keptLength(share));
    }
}

// The header spans its own entry and all later ones on the axis, so its growth is spread over
// them. With indented labels it stands beside its own row only, and just that row is fitted.
void GridLayout::resizeHeader(RDGridGroup& group, const SIZE& size) {
    const GridAxis axis = group.axis();
    const LONG growth = thicknessOf(axis, size) - thicknessOf(axis, group.header_->getSize());
    setDepth(axis, *group.header_, depthOf(axis, size));
    if (isIndented(axis)) return fitCellsToHeight(group, size.cy);
    spreadGrowth(group, grid_.getEntryCount(axis) - 1, growth);
}

void GridLayout::resizeTotalHeader(RDGridGroup& group, const SIZE& size) {
    const GridAxis axis = group.axis();
    const SIZE old = group.totalHeader_->getSize();
    if (isIndented(axis)) {
        style_.totalHeaderWidth.rows = size.cx;
        return fitCellsToHeight(group, size.cy);
    }
    // Resizes the headers of the groups inside this one, because the header of a total is as deep as all of
    // them together.
    const auto& all = groups(axis);
    // Counts the entries after this one. For entry 1 of 4 that is 2, so a total header made 300
    // deeper adds 150 to each inner header. For the last entry it is 0, but then the loop below
    // doesn't run.
    const LONG inner = static_cast<LONG>(all.size()) - group.index() - 1;
    if (all.size() == 1) setDepth(axis, *group.totalHeader_, depthOf(axis, size));
    for (std::size_t i = group.index() + 1u; i < all.size(); ++i) {
        RDFieldObject* header = all[i]->headerObject();
        if (!header) continue;
        const LONG depth =
            depthOf(axis, header->getSize()) + (depthOf(axis, size) - depthOf(axis, old)) / inner;
        if (depth > tooSmallForElement) setDepth(axis, *header, depth);
    }
    // A total has only its own entry's cells beside it, so the range ends where it starts.
    spreadGrowth(group, group.index(), thicknessOf(axis, size) - thicknessOf(axis, old));
}

// Depth is shared by all labels of the axis, but the thickness applies only to this summary in
// this group.
void GridLayout::resizeLabel(RDGridGroup& group, WORD label, const SIZE& size) {
    const GridAxis axis = group.axis();
    for (const auto& any : groups(axis)) {
        for (const auto& one : any->labels_) setDepth(axis, *one, depthOf(axis, size));
    }
    setCellThickness(group, label, thicknessOf(axis, size));
}

// Makes all summaries of a row higher, but widens only the last summary of a column, together with any
// summaries above it.
void GridLayout::spreadGrowth(const RDGridGroup& first, WORD last, LONG growth) {
    const GridAxis axis = first.axis();
    const WORD summaries = grid_.getSummaryFieldCount();
    // Must come before the next two lines: with no summaries, `summaries - 1` would be negative
    // and the share would be divided by zero.
    if (summaries == 0) return;
    const WORD firstGrowing = first.isRow() ? 0 : summaries - 1;
    // For entries 1 to 3, 2 summaries and a growth of 600, rows get 600 / (3 * 2) = 100 for each
    // summary, and columns get 600 / 3 = 200 for the last one.
    const LONG share = growth / ((last - first.index() + 1) * (summaries - firstGrowing));
    for (WORD entry = first.index(); entry <= last; ++entry) {
        RDGridGroup& group = *groups(axis)[entry];
        for (WORD i = firstGrowing; i < summaries && !group.cells_.empty(); ++i) {
            const LONG thickness = thicknessOf(axis, group.cells_.front()->getObjectAt(i)->getSize()) + share;
            if (thickness > tooSmallForElement) setCellThickness(group, i, thickness);
        }
    }
}

}  // namespace varnock
