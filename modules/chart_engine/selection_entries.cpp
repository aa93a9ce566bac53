// The module's functions for finding, selecting, moving and removing the elements of the last layout.
#include "charts/engine/engine_functions.h"
#include "environment.h"
#include "graph.h"

namespace varnock::chart {

struct Selection {
    std::vector<Node> nodes;
    std::size_t next = 0;  // the index of the node that is returned next
};

namespace {

constexpr LONG handleReach = 3;

bool isMobileObject(short number) {
    using namespace object;
    constexpr short objects[] = {legendBox, footnote,   subtitle,      title,       frame,        groupsTitle,
                                 dataTitle, data2Title, groupsTitle3D, dataTitle3D, seriesTitle3D};
    return std::ranges::count(objects, number);
}

bool isTextObject(short number) {
    using namespace object;
    constexpr short others[] = {background, legendBox, riserColour, riser,   dataLine,
                                marker,     frame,     slice,       marker3D};
    return !std::ranges::count(others, number);
}

// Whether users can remove the element. The data and its frame can't be removed.
bool isRemovable(const Node& node) {
    return isTextObject(node.element.object) || node.element.object == object::legendBox;
}

// Returns the handles in the order of SelectionHandle.
std::array<RECT, 8> handlesOf(const Environment& environment, const Node& node) {
    const auto [left, top, right, bottom] = environment.toDevice(node.bounds);
    const LONG x = left + (right - left) / 2, y = top + (bottom - top) / 2;
    const auto at = [](LONG a, LONG b) {
        return RECT{a - handleReach, b - handleReach, a + handleReach, b + handleReach};
    };
    return {at(left, top), at(right, top), at(left, bottom), at(right, bottom),
            at(x, top),    at(right, y),   at(left, y),      at(x, bottom)};
}

bool meets(const RECT& a, const RECT& b) {
    return a.left <= b.right && b.left <= a.right && a.top <= b.bottom && b.top <= a.bottom;
}

RECT joinedBounds(const RECT& a, const RECT& b) {
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
            std::max(a.bottom, b.bottom)};
}

std::optional<Node> laidOutNode(const Graph* graph, Element element) {
    return graph && graph->scene ? graph->scene->nodeOf(element) : std::nullopt;
}

short giveNode(const std::optional<Node>& found, Node* node) {
    if (found && node) *node = *found;
    return found && node;
}

}  // namespace

short GetDetNode(Graph* graph, short object, short series, short group, short, Node* node) {
    return giveNode(laidOutNode(graph, {object, series, group}), node);
}

short FindDetNode(Graph* graph, const POINT* at, Node* node) {
    const Shape* shape = graph && graph->scene && at ? graph->scene->shapeAt(*at) : nullptr;
    return shape ? giveNode(laidOutNode(graph, shape->element), node) : 0;
}

// Does nothing, because a node is a copy and needs no lock.
const Node* LockDetNodeRef(const Node* node) {
    return node;
}

short UnlockDetNodeRef(const Node*) {
    return done;
}

short GetObjectMobility(Graph*, short object) {
    return isMobileObject(object);
}

Selection* Select_AllocList() {
    return new Selection;
}

Selection* Select_DuplicateList(Selection* list) {
    return list ? new Selection(*list) : nullptr;
}

short Select_FreeList(Selection* list) {
    delete list;
    return done;
}

short Select_ClearList(Selection* list) {
    if (list) list->nodes.clear();
    return done;
}

LONG Select_AddItem(Graph*, Selection* list, const Node* node) {
    if (!list || !node) return 0;
    if (!std::ranges::count(list->nodes, node->element, &Node::element)) list->nodes.push_back(*node);
    return 1;
}

LONG Select_GetFirstItem(Selection* list, Node* node) {
    if (list) list->next = 0;
    return Select_GetNextItem(list, node);
}

LONG Select_GetNextItem(Selection* list, Node* node) {
    return list && list->next < list->nodes.size() && giveNode(list->nodes[list->next++], node);
}

short Select_GetListInfo(Selection* list, short what) {
    if (!list) return 0;
    const auto count = [&](auto matches) {
        return short(std::min<std::ptrdiff_t>(std::ranges::count_if(list->nodes, matches), maximumCount));
    };
    switch (what) {
        case selectedCount:
            return count([](const Node&) { return true; });
        case removableCount:
            return count(isRemovable);
        case selectionIsText:
            return !list->nodes.empty() &&
                   !count([](const Node& node) { return !isTextObject(node.element.object); });
        default:
            return 0;
    }
}

short Select_GetListBounds(Selection* list, RECT* bounds) {
    if (!list || !bounds || list->nodes.empty()) return 0;
    *bounds = list->nodes[0].bounds;
    for (const Node& node : list->nodes) *bounds = joinedBounds(*bounds, node.bounds);
    return 1;
}

// Updates the bounds from the last layout, if there is one.
short Select_RebuildList(Graph* graph, Selection* list) {
    if (!list) return failed;
    for (Node& node : list->nodes) node = laidOutNode(graph, node.element).value_or(node);
    return done;
}

// Does nothing, because handles are computed from the bounds whenever they are needed.
short Select_CalcHandlesList(Environment* environment, Selection* list) {
    return environment && list ? done : failed;
}

LONG Select_HandleHitTest(Environment* environment, Selection* list, const POINT* device, Node* node,
                          short* handle) {
    if (!environment || !list || !device || !handle) return 0;
    for (const Node& selected : list->nodes) {
        for (short number = 0; const RECT& box : handlesOf(*environment, selected)) {
            if (meets(box, {device->x, device->y, device->x, device->y})) {
                *handle = number;
                return giveNode(selected, node);
            }
            ++number;
        }
    }
    return 0;
}

short Select_DrawXorList(Environment* environment, Selection* list) {
    const DeviceContextPtr context = environment && list ? environment->context() : nullptr;
    if (!context) return failed;
    for (const Node& node : list->nodes) {
        for (const RECT& box : handlesOf(*environment, node)) context->invertRect(box);
    }
    return done;
}

// Returns how many elements are selected afterwards, or -1 on failure.
short SelectDetNodesInRect(Graph* graph, short, Selection* list, const RECT* inside, short keeps,
                           short takesTouched) {
    if (!graph || !graph->scene || !list || !inside) return -1;
    std::vector<Node> nodes = graph->scene->nodes();
    std::erase_if(nodes, [&](const Node& node) {
        const bool isTaken =
            takesTouched ? meets(*inside, node.bounds) : joinedBounds(*inside, node.bounds) == *inside;
        return !isTaken || (keeps && std::ranges::count(list->nodes, node.element, &Node::element));
    });
    if (!keeps) list->nodes.clear();
    list->nodes.insert(list->nodes.end(), nodes.begin(), nodes.end());
    return Select_GetListInfo(list, selectedCount);
}

void MoveSelectedItem(Environment*, Graph* graph, const Node* node, const RECT* rect) {
    if (graph && node && rect) graph->set(attribute::movedPlace, node->element, *rect);
}

// Returns how many elements were removed.
LONG Remove(Graph* graph, Selection* list, short) {
    if (!graph || !list) return 0;
    for (const Node& node : list->nodes) {
        if (isRemovable(node)) graph->set(attribute::isRemoved, node.element, short(1));
    }
    return LONG(std::erase_if(list->nodes, isRemovable));
}

}  // namespace varnock::chart
