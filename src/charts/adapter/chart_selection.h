// The selected elements of a chart, which a user can move and resize with the mouse.
#pragma once

#include "charts/adapter/chart_interface.h"

namespace varnock {

// Resource numbers of mouse cursors, by which hosts load them. `move` belongs to the library, the others to
// the system.
enum class ChartCursor : WORD {
    none = 0,
    move = 30987,
    sizeFalling = 32642,
    sizeRising = 32643,
    sizeAcross = 32644,
    sizeUpright = 32645
};

// The selected elements of the chart interface's current graph. Points are in device units of the graph's
// last drawing or layout. The interface must outlive the selection.
class ChartSelection {
public:
    explicit ChartSelection(DSChartInterface& chart)
        : chart_(chart), selected_(chart::Select_AllocList(), &chart::Select_FreeList) {}

    // Returns the element at a point. On a handle, returns the element that the handle belongs to.
    chart::Element elementAt(POINT point) const;
    // Adds an element to the selection. If the layout doesn't have it, sets `element` to the background and
    // returns false.
    bool add(chart::Element& element);
    void clear();
    // Draws the handles by inverting the pixels, so that a second call removes them.
    void draw(DeviceContext& device);
    ChartCursor cursorAt(POINT point) const;
    // Returns the rows and columns that are drawn in a rectangle, counted from the first drawn row and
    // column. Returns none if the rectangle contains no data, or all the data.
    std::optional<ChartDataRange> rangeOfRectangle(const RECT& rect);
    // Returns a copy of the graph without the selected elements, or null if one of them can't be removed.
    CountedPtr<ChartGraphHolder> removedFromCopy() const;

    // Begins to resize the element whose handle is at the point or, if there is no handle, to move all
    // selected elements. Returns false if none of them can move.
    bool beginDrag(POINT point);
    void dragTo(DeviceContext& device, POINT point);
    // Removes the outlines. Returns true if they have moved.
    bool endDragFeedback(DeviceContext& device);
    // Moves the elements to their outlines.
    void finishDrag();

private:
    struct Drag {
        bool isActive = false;
        bool hasMoved = false;
        POINT last;
        // 1 for each edge that follows the pointer, 0 for the others.
        RECT edges;
        // The element whose handle is dragged, or none if all elements move.
        std::optional<chart::Element> element;
        std::vector<RECT> outlines;
        RECT firstAtStart;
    };

    using OwnSelection = std::unique_ptr<chart::Selection, decltype(&chart::Select_FreeList)>;

    chart::Graph* graph() const noexcept { return chart_.graph().handle(); }
    std::vector<chart::Node> nodes() const;
    bool canMove(chart::Element element) const;
    RECT toDevice(RECT deviceRect) const;
    void moveTo(const chart::Node& node, RECT outline);

    DSChartInterface& chart_;
    OwnSelection selected_;
    Drag drag_;
};

}  // namespace varnock
