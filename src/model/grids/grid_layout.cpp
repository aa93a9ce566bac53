#include "model/grids/grid_layout.h"

#include "model/objects/field_object.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// The drawn lines for which the layout of rows or of columns leaves room, as numbers from `grid_line`.
struct AxisLines {
    WORD betweenLines;
    WORD betweenCellsOfLine;
    WORD betweenLevels;
    WORD beforeHeaders;
    WORD afterHeaders;
    WORD afterCells;
};
constexpr PerAxis<AxisLines> axisLines{
    {grid_line::betweenRows, grid_line::betweenColumns, grid_line::betweenRowHeaderLevels,
     grid_line::rowHeadersLeft, grid_line::columnHeadersLeft, grid_line::cellsRight},
    {grid_line::betweenColumns, grid_line::betweenRowHeaders, grid_line::betweenColumnHeaderLevels,
     grid_line::columnHeadersTop, grid_line::columnHeadersBottom, grid_line::cellsBottom}};

constexpr LONG defaultTotalHeaderWidth = 1440;

// Returns a point: for rows, `along` is y and `across` is x, for columns the opposite.
POINT gridPoint(GridAxis axis, GridLength along, GridLength across) {
    return axis == GridAxis::rows ? POINT{keptLength(across), keptLength(along)}
                                  : POINT{keptLength(along), keptLength(across)};
}

}  // namespace

void setDepth(GridAxis axis, RDReportObject& object, GridLength depth) {
    setThickness(otherAxis(axis), object, depth);
}

void setThickness(GridAxis axis, RDReportObject& object, GridLength thickness) {
    SIZE size = object.getSize();
    thicknessOf(axis, size) = keptLength(thickness);
    object.setSize(size);
}

void GridLayout::layOut() {
    if (groups(GridAxis::rows).empty() || groups(GridAxis::columns).empty()) return;
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : groups(axis)) fitPaddingsToBorders(*group);
    }
    for (const auto& cell : grid_.definition_.cells()) cell->recomputeSize();
    for (const GridAxis axis : gridAxes) {
        for (const auto& group : groups(axis)) measureLine(*group);
    }
    const bool hasHeaders =
        std::ranges::all_of(gridAxes, [&](GridAxis axis) { return grid_.getDimensionCount(axis); });
    SIZE size{};
    for (const GridAxis axis : gridAxes) {
        const AxisLines& lines = axisLines[axis];
        GridLength headers = 0;
        if (hasHeaders) {
            headers = (isIndented(axis) ? measureIndentedRowHeaders() : measureHeaders(axis)) +
                      measureLabels(axis) + line(lines.beforeHeaders) + line(lines.afterHeaders);
            depthOf(axis, grid_.headerExtents_) = keptLength(headers);
        }
        depthOf(axis, size) =
            keptLength(headers + depthOf(axis, groups(axis).back()->lineSize_) + line(lines.afterCells));
    }
    grid_.setBodySize(size);
    if (!hasHeaders) return;
    for (const GridAxis axis : gridAxes) placeGroups(axis);
    grid_.placedOrigin_ = grid_.getPosition();
}

// --- Measures

void GridLayout::fitPaddingsToBorders(RDGridGroup& group) {
    LONG before = 0;
    LONG after = 0;
    const auto include = [&](const RDReportObject* object) {
        if (!object) return;
        const RECT covered = object->getBorderFormat().getAdornedRect({});
        before = std::max(before, -(group.isRow() ? covered.top : covered.left));
        after = std::max(after, group.isRow() ? covered.bottom : covered.right);
    };
    include(group.header_.get());
    include(group.totalHeader_.get());
    for (const RDGridCell* cell : group.cells_) {
        for (WORD i = 0; i < cell->getObjectCount(); ++i) include(cell->getObjectAt(i));
    }
    for (RDGridCell* cell : group.cells_) {
        SIZE paddings = cell->paddings();
        thicknessOf(group.axis(), paddings) = keptLength((GridLength{before} + after) / 2);
        cell->objects_.setMargins(paddings);
    }
}

void GridLayout::measureLine(RDGridGroup& group) {
    const GridAxis axis = group.axis();
    LONG thickness = 0;
    GridLength length = 0;
    for (const RDGridCell* cell : group.cells_) {
        if (thickness == 0) thickness = thicknessOf(axis, cell->size_);
        length += depthOf(axis, cell->size_);
    }
    if (length > 0) length += (std::ssize(group.cells_) - 1) * line(axisLines[axis].betweenCellsOfLine);
    thicknessOf(axis, group.lineSize_) = thickness;
    depthOf(axis, group.lineSize_) = keptLength(length);

    // Gives each label of a row the height of its summary, and each label of a column the width. All labels
    // get the same size in the other direction.
    LONG deepest = 0;
    for (const auto& label : group.labels_) deepest = std::max(deepest, depthOf(axis, label->getSize()));
    for (WORD i = 0; i < group.labels_.size(); ++i) {
        setDepth(axis, *group.labels_[i], deepest);
        if (group.cells_.empty()) continue;
        setThickness(axis, *group.labels_[i],
                     thicknessOf(axis, group.cells_.front()->getObjectAt(i)->getSize()));
    }
}

void GridLayout::setLineExtent(RDGridGroup& group, GridLength extent) {
    const GridAxis axis = group.axis();
    const GridLength insets = 2 * GridLength{thicknessOf(axis, group.getInsets())};
    if (group.header_) setThickness(axis, *group.header_, extent - insets);
    if (group.totalHeader_) {
        setThickness(axis, *group.totalHeader_,
                     std::max<GridLength>(thicknessOf(axis, group.lineSize_) - insets, 0));
    }
}

void GridLayout::setTotalHeaderExtent(RDGridGroup& group, GridLength extent) {
    if (!group.totalHeader_) return;
    const GridLength insets = 2 * GridLength{depthOf(group.axis(), group.getInsets())};
    setDepth(group.axis(), *group.totalHeader_, std::max<GridLength>(extent - insets, 0));
}

// Measures inner groups first, because the headers of outer groups and of their totals extend over the inner
// headers.
GridLength GridLayout::measureHeaders(GridAxis axis) {
    const AxisLines& lines = axisLines[axis];
    const auto& all = groups(axis);
    LONG separators = grid_.getEntryCountOfDimension(axis, lastDimension(axis)) - 1;
    GridLength span = 0;
    GridLength offset = 0;
    GridLength totalExtent = 0;
    for (std::size_t i = all.size(); i-- > 0;) {
        RDGridGroup& group = *all[i];
        span += thicknessOf(axis, group.lineSize_);
        setLineExtent(group, span);
        if (separators-- > 0) span += line(lines.betweenLines);

        if (!group.hasTotal()) totalExtent = 0;
        if (!group.hasTotal() || all.size() > 1) setTotalHeaderExtent(group, totalExtent);
        group.setExtent(offset);
        offset += group.getHeaderExtent();
        totalExtent += group.getHeaderExtent() + (group.hasTotal() ? line(lines.betweenLevels) : 0);
        const bool isGrandTotal = i == 0 && grid_.hasGrandTotalEntries();
        if (i + 1 < all.size() && !isGrandTotal) offset += line(lines.betweenLevels);
    }
    if (offset != 0) return offset;
    all.front()->setExtent(all.front()->getTotalHeaderExtent());
    return all.front()->getTotalHeaderExtent();
}

GridLength GridLayout::measureIndentedRowHeaders() {
    const auto& rows = groups(GridAxis::rows);
    const std::size_t first = grid_.getFirstEntryOfDimension(GridAxis::rows, lastDimension(GridAxis::rows));
    const auto indentOf = [&](std::size_t row) {
        return static_cast<GridLength>(row - first) * style_.rowLabelIndent;
    };

    GridLength width = 0;
    for (std::size_t i = first; i < rows.size(); ++i) {
        RDGridGroup& row = *rows[i];
        LONG extent = row.getHeaderExtent();
        if (extent == 0 && row.totalHeader_) {
            if (style_.totalHeaderWidth.rows < 1) style_.totalHeaderWidth.rows = defaultTotalHeaderWidth;
            setDepth(GridAxis::rows, *row.totalHeader_, style_.totalHeaderWidth.rows);
            extent = row.getTotalHeaderExtent();
        }
        width = std::max(width, indentOf(i) + extent);
    }
    GridLength height = -line(grid_line::betweenRows);
    for (std::size_t i = first; i < rows.size(); ++i) {
        RDGridGroup& row = *rows[i];
        height += row.lineSize_.cy + line(grid_line::betweenRows);
        setLineExtent(row, row.lineSize_.cy);
        row.setExtent(width - indentOf(i));
        if (i > 0 || !grid_.hasGrandTotalEntries()) setTotalHeaderExtent(row, 0);
    }
    for (std::size_t i = first; i-- > 0;) {
        RDGridGroup& row = *rows[i];
        width += row.getHeaderExtent() + line(grid_line::betweenRowHeaderLevels);
        row.setExtent(width);
        setLineExtent(row, height);
        setTotalHeaderExtent(row, 0);
    }
    return width;
}

GridLength GridLayout::measureLabels(GridAxis axis) const {
    const RDGridGroup& first = *groups(axis).front();
    if (!grid_.hasSummaryLabels(axis) || first.labels_.empty()) return 0;
    return first.getLabelExtent(0) + line(axisLines[axis].betweenLevels);
}

// --- Places

void GridLayout::placeGroups(GridAxis axis) {
    const AxisLines& lines = axisLines[axis];
    const POINT corner = grid_.getPosition();
    const POINT body = grid_.getBodyOffset();
    const SIZE cells{keptLength(GridLength{corner.x} + body.x + grid_.headerExtents_.cx),
                     keptLength(GridLength{corner.y} + body.y + grid_.headerExtents_.cy)};
    const auto& all = groups(axis);
    const bool totalsFirst = style_.totalsFirst[axis];
    GridLength edge = thicknessOf(axis, cells);
    for (std::size_t i = 0; i < all.size(); ++i) {
        RDGridGroup& group = *all[totalsFirst ? i : all.size() - 1 - i];
        group.position_ = gridPoint(axis, edge, depthOf(axis, cells));
        for (RDGridCell* cell : group.cells_) cell->setEdge(axis, keptLength(edge));
        // A header begins with the first row or column that it spans, unless it is indented and has a row of
        // its own.
        const bool hasOwnLine =
            isIndented(axis) && grid_.getDimensionOfEntry(axis, group.index()) == lastDimension(axis);
        placeHeaderObjects(group, depthOf(axis, cells) - line(lines.afterHeaders),
                           totalsFirst || hasOwnLine ? edge : thicknessOf(axis, cells));
        const LONG thickness = thicknessOf(axis, group.lineSize_);
        if (thickness != 0) edge += thickness + line(lines.betweenLines);
    }
}

void GridLayout::placeHeaderObjects(RDGridGroup& group, GridLength cells, GridLength header) {
    const GridAxis axis = group.axis();
    const SIZE insets = group.getInsets();
    const LONG betweenLevels = line(axisLines[axis].betweenLevels);
    const GridLength ownLine = group.isRow() ? group.position_.y : group.position_.x;
    const auto place = [&](RDReportObject& object, GridLength along, GridLength across) {
        object.setPosition(
            gridPoint(axis, along + thicknessOf(axis, insets), across + depthOf(axis, insets)));
    };

    if (!group.labels_.empty()) {
        cells -= group.getLabelExtent(0);
        GridLength along = ownLine;
        for (const auto& label : group.labels_) {
            place(*label, along, cells);
            along += thicknessOf(axis, label->getSize()) + thicknessOf(axis, group.getCellPaddings()) +
                     (group.isRow() ? 0 : group.getLabelSpacing());
        }
        cells -= betweenLevels;
    }
    const LONG extent = group.isRow() || group.totalHeader_ ? group.getExtent() : 0;
    if (group.totalHeader_) place(*group.totalHeader_, ownLine, cells - extent);
    if (group.header_) {
        const LONG beyond =
            isIndented(axis) ? 0 : group.getHeaderExtent() + (extent != 0 ? betweenLevels : 0);
        place(*group.header_, header, cells - extent - beyond);
    }
}

}  // namespace varnock
