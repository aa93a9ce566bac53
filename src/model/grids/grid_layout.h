// The layout of a grid: measures its elements and places them.
#pragma once

#include "model/grids/grid_object.h"

namespace varnock {

// Only the grid itself uses this class, while it is sizing its elements.
class GridLayout {
public:
    explicit GridLayout(RDGridObject& grid) : grid_(grid), style_(grid.style_) {}

    // Does nothing for a grid without rows or without columns.
    void layOut();
    bool resize(RDReportObject& element, const SIZE& size);

private:
    const RDGridObjectDefinition::Groups& groups(GridAxis axis) const {
        return grid_.definition_.groups(axis);
    }
    LONG line(WORD number) const { return grid_.getGridLineWidth(number); }
    WORD lastDimension(GridAxis axis) const { return grid_.getDimensionCount(axis) - 1; }
    bool isIndented(GridAxis axis) const { return axis == GridAxis::rows && style_.indentRowLabels; }

    // --- Measures (grid_layout.cpp).
    void fitPaddingsToBorders(RDGridGroup& group);
    void measureLine(RDGridGroup& group);
    // Return the width of the headers or labels of rows, or the height of those of columns.
    GridLength measureHeaders(GridAxis axis);
    GridLength measureIndentedRowHeaders();
    GridLength measureLabels(GridAxis axis) const;
    static void setLineExtent(RDGridGroup& group, GridLength extent);
    static void setTotalHeaderExtent(RDGridGroup& group, GridLength extent);

    // --- Places.
    void placeGroups(GridAxis axis);
    // For a row, `cells` is the x position where the headers end, and `header` the y position where the
    // group's header begins; for a column, the reverse.
    void placeHeaderObjects(RDGridGroup& group, GridLength cells, GridLength header);

    // --- Resizing (grid_resizing.cpp).
    void resizeHeader(RDGridGroup& group, const SIZE& size);
    void resizeTotalHeader(RDGridGroup& group, const SIZE& size);
    void resizeLabel(RDGridGroup& group, WORD label, const SIZE& size);
    static void setCellThickness(RDGridGroup& group, WORD object, LONG thickness);
    static void fitCellsToHeight(RDGridGroup& row, LONG height);
    // Distributes the growth evenly over the rows or columns from `first` to `last`.
    void spreadGrowth(const RDGridGroup& first, WORD last, LONG growth);

    RDGridObject& grid_;
    RDGridStyle& style_;
};

// Set the width or the height of an element, depending on the axis.
void setDepth(GridAxis axis, RDReportObject& object, GridLength depth);
void setThickness(GridAxis axis, RDReportObject& object, GridLength thickness);

}  // namespace varnock
