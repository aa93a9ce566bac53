/*
 * Ties mouse input to the engine's list of selected elements: it hit-tests points, picks cursors,
 * draws handles by inversion and moves or resizes elements. A drag runs through beginDrag, dragTo,
 * endDragFeedback and finishDrag, in this order, and all four share `drag_`. Until finishDrag only
 * outlines in device units change, and the graph stays as it was. Node bounds come in the engine's
 * own units, so toDevice converts them for the mouse and moveTo converts them back.
 */
#include "charts/adapter/chart_selection.h"

#include <algorithm>

#include "platform/drawing/device_context.h"

namespace varnock {

namespace {

// What dragging a handle does. `edges` holds 1 for each side that follows the pointer, so {1, 1,
// 0, 0} moves left and top and leaves the opposite corner fixed.
struct HandleRole {
    RECT edges;
    ChartCursor cursor;
};

// Indexed by chart::SelectionHandle.
constexpr HandleRole handleRoles[] = {
    {{1, 1, 0, 0}, ChartCursor::sizeFalling}, {{0, 1, 1, 0}, ChartCursor::sizeRising},
    {{1, 0, 0, 1}, ChartCursor::sizeRising},  {{0, 0, 1, 1}, ChartCursor::sizeFalling},
    {{0, 1, 0, 0}, ChartCursor::sizeUpright}, {{0, 0, 1, 0}, ChartCursor::sizeAcross},
    {{1, 0, 0, 0}, ChartCursor::sizeAcross},  {{0, 0, 0, 1}, ChartCursor::sizeUpright}};

// Returns null if the point isn't on a handle.
const HandleRole* handleAt(chart::Environment* environment, chart::Selection* selection, POINT point,
                           chart::Node& node) {
    // Starts out of range, and both ends are checked before indexing, so a hit without a usable
    // handle number gives null.
    short handle = -1;
    const bool isHit = chart::Select_HandleHitTest(environment, selection, &point, &node, &handle);
    return isHit && handle >= 0 && handle < std::ssize(handleRoles) ? &handleRoles[handle] : nullptr;
}

// Whether the object is a label that can be moved, but not resized. Includes labels that the library's own
// chart engine doesn't draw.
bool isMovableLabel(short object) {
    static constexpr short labels[] = {260, 272, 278, 290, 296, 302, 338, 339,
                                       340, 347, 418, 513, 518, 532, 553, 559};
    return std::ranges::count(labels, object) || (object >= 364 && object <= 395) ||
           (object >= 402 && object <= 407);
}

// Whether the element stands for a group of data. The group becomes a column index in
// rangeOfRectangle, so negative groups are refused.
bool marksGroup(chart::Element element) {
    static constexpr short marks[] = {chart::object::riser,
                                      chart::object::marker,
                                      chart::object::groupLabel,
                                      chart::object::slice,
                                      278,
                                      286};
    return element.group >= 0 && std::ranges::count(marks, element.object);
}

// Inverting the same rectangles twice restores the pixels. Outlines on screen must therefore be
// inverted again before their coordinates change.
void invertOutlines(DeviceContext& device, const std::vector<RECT>& outlines) {
    for (const RECT& outline : outlines) device.drawFocusRect(outline);
}

// Finds the element in the laid-out graph by object, series and group, and adds it only if it was
// found. Takes the graph and the list as arguments so that removedFromCopy can use it on a copy.
bool addToSelection(chart::Graph* graph, chart::Selection* selection, chart::Element element) {
    chart::Node node;
    return chart::GetDetNode(graph, element.object, element.series, element.group, chart::none, &node) &&
           chart::Select_AddItem(graph, selection, &node);
}

}  // namespace

// Copies the list in its own order, so callers can clear or refill the selection while they walk
// the result.
std::vector<chart::Node> ChartSelection::nodes() const {
    std::vector<chart::Node> nodes;
    chart::Node node;
    for (LONG found = chart::Select_GetFirstItem(selected_.get(), &node); found;
         found = chart::Select_GetNextItem(selected_.get(), &node))
        nodes.push_back(node);
    return nodes;
}

bool ChartSelection::canMove(chart::Element element) const {
    return isMovableLabel(element.object) || chart::GetObjectMobility(graph(), element.object);
}

RECT ChartSelection::toDevice(RECT deviceRect) const {
    // The rectangle arrives in the engine's units and is in device units only after this call. It
    // is passed by value, so the caller's node keeps its bounds.
    chart::vdRect(chart_.environment(), &deviceRect);
    return deviceRect;
}

// --- The selection

chart::Element ChartSelection::elementAt(POINT point) const {
    // Handles of the selection are tried first, so a handle that covers another element still
    // belongs to its own.
    chart::Node held;
    short handle = 0;
    const bool isHandle =
        chart::Select_HandleHitTest(chart_.environment(), selected_.get(), &point, &held, &handle);
    return isHandle ? held.element : chart_.elementAtPoint(point);
}

bool ChartSelection::add(chart::Element& element) {
    if (!chart_.isEngineReady() || element.object == chart::none) return false;
    if (!addToSelection(graph(), selected_.get(), element)) {
        element = {};
        return false;
    }
    // The list is rebuilt before the handles are calculated from it.
    chart::Select_RebuildList(graph(), selected_.get());
    chart::Select_CalcHandlesList(chart_.environment(), selected_.get());
    return true;
}

// Leaves the screen and `drag_` alone. Since draw() does nothing with an empty list, handles on
// the screen must be inverted away before this call or repainted afterwards.
void ChartSelection::clear() {
    chart::Select_ClearList(selected_.get());
}

void ChartSelection::draw(DeviceContext& device) {
    const std::vector<chart::Node> selected = nodes();
    if (selected.empty() || selected.front().element.object == chart::object::background) return;
    const ScopedHandle handle(&device);
    chart::Select_RebuildList(graph(), selected_.get());
    chart::DESetPortInfo(chart_.environment(), handle.get(), chart::screenOrPrinterPort);
    chart::DrawBegin(chart_.environment());
    chart::Select_DrawXorList(chart_.environment(), selected_.get());
    chart::DrawEnd(chart_.environment());
}

ChartCursor ChartSelection::cursorAt(POINT point) const {
    const std::vector<chart::Node> selected = nodes();
    if (selected.empty()) return ChartCursor::none;
    chart::Node held;
    const HandleRole* handle = handleAt(chart_.environment(), selected_.get(), point, held);
    if (handle && chart::GetObjectMobility(graph(), held.element.object)) return handle->cursor;
    RECT bounds;
    chart::Select_GetListBounds(selected_.get(), &bounds);
    bounds = toDevice(bounds);
    // The right and bottom edges are outside: with left 10 and right 20, x = 19 is inside and x =
    // 20 isn't.
    const bool isInside =
        point.x >= bounds.left && point.x < bounds.right && point.y >= bounds.top && point.y < bounds.bottom;
    return isInside && canMove(selected.front().element) ? ChartCursor::move : ChartCursor::none;
}

std::optional<ChartDataRange> ChartSelection::rangeOfRectangle(const RECT& rect) {
    RECT deviceRect = rect;
    chart::dvRect(chart_.environment(), &deviceRect);
    // The engine reports what it finds through the selection list itself. The list is cleared
    // below only when a range is returned.
    if (chart::SelectDetNodesInRect(graph(), 1, selected_.get(), &deviceRect, 0, 1) < 0) return std::nullopt;
    // Collects series as rows, and groups as columns, as the chart draws them. If the graph swaps series and
    // groups, the returned range is converted back to the data's rows and columns.
    const ChartGraphHolder::Counts counts = chart_.graph().drawnCounts();
    // Ends are inclusive and count from 0: 3 series and 4 groups give {0, 0, 2, 3}.
    const ChartDataRange all{0, 0, counts.series - 1, counts.groups - 1};
    // Starts inside out, so that the first element found sets both ends. A last index that is
    // still -1 means that nothing was found.
    ChartDataRange range{chart::maximumCount, chart::maximumCount, -1, -1};
    for (const chart::Node& node : nodes()) {
        if (!marksGroup(node.element)) continue;
        range.firstColumn = std::min<LONG>(range.firstColumn, node.element.group);
        range.lastColumn = std::max<LONG>(range.lastColumn, node.element.group);
        // Labels of groups have no series and widen only the columns.
        if (node.element.series < 0) continue;
        range.firstRow = std::min<LONG>(range.firstRow, node.element.series);
        range.lastRow = std::max<LONG>(range.lastRow, node.element.series);
    }
    // If the rectangle contains only labels of groups, includes all series.
    if (range.lastRow < 0) range = {0, range.firstColumn, all.lastRow, range.lastColumn};
    // Tested after the widening above, so the labels of all groups count as all the data. If
    // nothing was found, lastColumn is still -1 here.
    if (range.lastColumn < 0 || range == all) return std::nullopt;
    clear();
    if (!chart_.graph().get(chart::attribute::swapsSeriesAndGroups)) return range;
    // Rows and columns trade places: series 0 to 1 and groups 2 to 4, {0, 2, 1, 4}, become {2, 0,
    // 4, 1}.
    return ChartDataRange{range.firstColumn, range.firstRow, range.lastColumn, range.lastRow};
}

CountedPtr<ChartGraphHolder> ChartSelection::removedFromCopy() const {
    if (!graph() || chart::Select_GetListInfo(selected_.get(), chart::selectedCount) !=
                        chart::Select_GetListInfo(selected_.get(), chart::removableCount))
        return nullptr;
    CountedPtr<ChartGraphHolder> copy = chart_.cloneGraph(chart_.graph());
    // The copy needs a layout of its own, because addToSelection looks the elements up in it. A
    // separate list keeps the user's selection as it is.
    chart::DryRunTheGraph(chart_.environment(), copy->handle(), 1, 1, 1);
    const OwnSelection removed(chart::Select_AllocList(), &chart::Select_FreeList);
    for (const chart::Node& node : nodes()) addToSelection(copy->handle(), removed.get(), node.element);
    chart::Remove(copy->handle(), removed.get(), 0);
    return copy;
}

// --- Dragging

bool ChartSelection::beginDrag(POINT point) {
    // Forgets any earlier drag, so a return of false leaves no active drag behind.
    drag_ = {};
    drag_.last = point;
    chart::Node held;
    if (const HandleRole* handle = handleAt(chart_.environment(), selected_.get(), point, held)) {
        if (!chart::GetObjectMobility(graph(), held.element.object)) return false;
        drag_.element = held.element;
        drag_.edges = handle->edges;
        drag_.outlines = {toDevice(held.bounds)};
    } else {
        // All four edges follow, which moves an outline without resizing it. The point isn't
        // compared with the selection's bounds here, so the caller decides whether a drag may
        // start there.
        drag_.edges = {1, 1, 1, 1};
        for (const chart::Node& node : nodes()) {
            if (canMove(node.element)) drag_.outlines.push_back(toDevice(node.bounds));
        }
    }
    if (drag_.outlines.empty()) return false;
    drag_.firstAtStart = drag_.outlines.front();
    return drag_.isActive = true;
}

void ChartSelection::dragTo(DeviceContext& device, POINT point) {
    constexpr LONG tremble = 4;
    POINT step{point.x - drag_.last.x, point.y - drag_.last.y};
    if (!drag_.isActive || step == POINT()) return;
    // `last` isn't updated on this return, so small steps add up: 3 units and then 2 more make a
    // step of 5, which starts the drag.
    if (!drag_.hasMoved && std::abs(step.x) <= tremble && std::abs(step.y) <= tremble) return;
    // Removes the outlines of the previous step, if there was one.
    if (std::exchange(drag_.hasMoved, true)) invertOutlines(device, drag_.outlines);

    // Captures `step` by reference, so an axis that is stopped below is also stopped for the
    // outlines that follow and for the final transform.
    const auto moved = [&](const RECT& outline) {
        const RECT& edges = drag_.edges;
        return RECT{outline.left + edges.left * step.x, outline.top + edges.top * step.y,
                    outline.right + edges.right * step.x, outline.bottom + edges.bottom * step.y};
    };
    RECT room;
    chart::DEGetDestRect(chart_.environment(), &room);
    for (const RECT& outline : drag_.outlines) {
        const RECT to = moved(outline);
        // If one outline would leave the room or collapse, the axis stops for all, which keeps
        // their distances. With room.right 400 and an outline ending at 395, a step of 10 is
        // dropped, while the vertical step still counts.
        if (to.left < room.left || to.right > room.right || to.left >= to.right) step.x = 0;
        if (to.top < room.top || to.bottom > room.bottom || to.top >= to.bottom) step.y = 0;
    }
    std::ranges::transform(drag_.outlines, drag_.outlines.begin(), moved);
    // Also advances when an axis was stopped, so the refused distance isn't made up later.
    drag_.last = point;
    invertOutlines(device, drag_.outlines);
}

bool ChartSelection::endDragFeedback(DeviceContext& device) {
    // Ends the drag even if nothing moved. Without movement no outline was drawn, and inverting
    // one now would leave it on the screen.
    if (!std::exchange(drag_.isActive, false) || !drag_.hasMoved) return false;
    invertOutlines(device, drag_.outlines);
    // All outlines take the same steps, so the first one answers for the rest.
    return drag_.outlines.front() != drag_.firstAtStart;
}

void ChartSelection::moveTo(const chart::Node& node, RECT outline) {
    chart::dvRect(chart_.environment(), &outline);
    chart::MoveSelectedItem(chart_.environment(), graph(), &node, &outline);
}

void ChartSelection::finishDrag() {
    // Empties `drag_` before any return, so the same drag can't be applied twice.
    const Drag drag = std::exchange(drag_, {});
    if (!chart_.isEngineReady() || !drag.hasMoved) return;
    // Lays out the graph again, because its data may have changed since the elements were selected.
    chart::DryRunTheGraph(chart_.environment(), graph(), 1, 1, 1);
    // The nodes belong to the old layout, so each element is looked up again in the new one. Those
    // that no longer exist drop out of the selection.
    const std::vector<chart::Node> before = nodes();
    clear();
    for (chart::Node node : before) add(node.element);

    auto outline = drag.outlines.begin();
    // Outlines were collected in list order with the same canMove test, so both sequences are
    // walked in step. Adding elements must keep their order for this to hold. A resize has one
    // outline, for the element whose handle was held.
    for (const chart::Node& node : nodes()) {
        const bool isDragged = drag.element ? node.element == *drag.element : canMove(node.element);
        if (isDragged && outline != drag.outlines.end()) moveTo(node, *outline++);
    }
}

}  // namespace varnock
