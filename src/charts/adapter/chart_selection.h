// The selected elements of a chart, and the pointer that moves them.
#pragma once

#include "charts/adapter/chart_interface.h"

namespace varnock {

// The numbers by which hosts load them: the system's, and one of the library's own.
enum class ChartCursor : WORD {
    none = 0,
    move = 30987,
    sizeFalling = 32642,
    sizeRising = 32643,
    sizeAcross = 32644,
    sizeUpright = 32645
};

// Of the interface's current graph, in the device units of its last drawing or dry run. The interface
// outlives it.
class ChartSelection {
public:
    explicit ChartSelection(DSChartInterface& chart)
        : chart_(chart), selected_(chart::Select_AllocList(), &chart::Select_FreeList) {}

    // What lies under the point. A handle counts for its element.
    chart::Element elementAt(POINT point) const;
    // False when the layout doesn't have `element`, which then becomes the background.
    bool add(chart::Element& element);
    void clear();
    // Inverts the handles, so a second call takes them away.
    void draw(DeviceContext& device);
    ChartCursor cursorAt(POINT point) const;
    // Counted from the first row and column that are drawn. None when it covers no data, or all.
    std::optional<ChartDataRange> rangeOfRectangle(const RECT& rect);
    // A copy of the graph without the elements. None when one of them can't be removed.
    CountedPtr<ChartGraphHolder> removedFromCopy() const;

    // By a handle, which changes a size, or by all elements. False when none of them can move.
    bool beginDrag(POINT point);
    void dragTo(DeviceContext& device, POINT point);
    // Takes the outlines away; true when they have ended somewhere else.
    bool endDragFeedback(DeviceContext& device);
    // The elements go where their outlines were.
    void finishDrag();

private:
    struct Drag {
        bool isActive = false;
        bool hasMoved = false;
        POINT last;
        // 1 for the edges that follow the pointer.
        RECT edges;
        // The one whose handle is held; none when all move.
        std::optional<chart::Element> element;
        std::vector<RECT> outlines;
        RECT firstAtStart;
    };

    using OwnSelection = std::unique_ptr<chart::Selection, decltype(&chart::Select_FreeList)>;

    chart::Graph* graph() const noexcept { return chart_.graph().handle(); }
    std::vector<chart::Node> nodes() const;
    bool canMove(chart::Element element) const;
    RECT toDevice(RECT place) const;
    void moveTo(const chart::Node& node, RECT outline);

    DSChartInterface& chart_;
    OwnSelection selected_;
    Drag drag_;
};

}  // namespace varnock
