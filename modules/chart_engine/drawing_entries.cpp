// The module's functions for laying out and drawing.
#include <cmath>

#include "charts/engine/engine_functions.h"
#include "environment.h"
#include "families.h"

namespace varnock::chart {
namespace {

LONG rescaled(double length, double to, double from) {
    return from != 0 ? LONG(std::lround(std::clamp(length * to / from, -1e9, 1e9))) : 0;
}

// Returns the graph's layout; none for an empty destination.
const Scene* sceneFor(const Environment* environment, Graph* graph) {
    if (!environment || !graph) return nullptr;
    const RECT& destination = environment->destination;
    const double width = double(destination.right) - destination.left,
                 height = double(destination.bottom) - destination.top;
    if (width == 0 || height == 0) return nullptr;

    SIZE twips = graph->get(attribute::chartSize);
    if (twips.cx <= 0 || twips.cy <= 0) {
        const DeviceContextPtr context = environment->context();
        const SIZE dots = context ? context->device().dotsPerInch : DeviceInfo().dotsPerInch;
        twips = {rescaled(std::abs(width), 1440, dots.cx), rescaled(std::abs(height), 1440, dots.cy)};
    }
    constexpr LONG largest = 1440 * 200;
    return &layOut(*graph, {std::clamp<LONG>(twips.cx, 1, largest), std::clamp<LONG>(twips.cy, 1, largest)});
}

bool isAxisTitle(short object) {
    return object == object::groupsTitle || object == object::dataTitle || object == object::groupsTitle3D ||
           object == object::dataTitle3D || object == object::seriesTitle3D;
}

void forgetPlaces(Graph& graph, auto ofObject) {
    graph.forget([&](const Graph::Key& key) {
        return key.attribute == attribute::movedPlace.number && ofObject(key.element.object);
    });
}

}  // namespace

POINT Environment::toVirtual(POINT device) const {
    return {rescaled(double(device.x) - destination.left, virtualExtent,
                     double(destination.right) - destination.left),
            rescaled(double(device.y) - destination.top, virtualExtent,
                     double(destination.bottom) - destination.top)};
}

RECT Environment::toDevice(const RECT& rect) const {
    const auto x = [&](LONG at) {
        return destination.left + rescaled(at, destination.width(), virtualExtent);
    };
    const auto y = [&](LONG at) {
        return destination.top + rescaled(at, destination.height(), virtualExtent);
    };
    return {x(rect.left), y(rect.top), x(rect.right), y(rect.bottom)};
}

Environment* AllocDrawEnvPtr(WordParam, WordParam) {
    return new Environment;
}

short FreeDrawEnvPtr(Environment* environment) {
    delete environment;
    return done;
}

// Ignores the kind of context, because graphs are drawn in the same way on screens, printers and metafiles.
short DESetPortInfo(Environment* environment, Handle context, short) {
    if (!environment) return failed;
    environment->port = context;
    return environment->context() ? done : failed;
}

short DESetDestRect(Environment* environment, const RECT* destination) {
    if (!environment || !destination) return failed;
    environment->destination = *destination;
    return done;
}

short DEGetDestRect(Environment* environment, RECT* destination) {
    if (!environment || !destination) return failed;
    *destination = environment->destination;
    return done;
}

short DEGetVirtRect(Environment* environment, RECT* whole) {
    if (!environment || !whole) return failed;
    *whole = {0, 0, virtualExtent, virtualExtent};
    return done;
}

// `DrawBegin` and `DrawEnd` change nothing, because each drawing saves and restores the context itself.
short DrawBegin(Environment* environment) {
    return environment && environment->context() ? done : failed;
}

short DrawEnd(Environment* environment) {
    return environment ? done : failed;
}

short RecalcLegend(Environment* environment, Graph* graph) {
    return sceneFor(environment, graph) ? done : failed;
}

short DryRunTheGraph(Environment* environment, Graph* graph, short, short, short) {
    return sceneFor(environment, graph) ? done : failed;
}

short DrawTheGraph(Environment* environment, Graph* graph, short, short, short) {
    const Scene* scene = sceneFor(environment, graph);
    const DeviceContextPtr context = scene ? environment->context() : nullptr;
    if (!context) return failed;
    scene->paint(*context, environment->destination);
    return done;
}

short PlaceDefaultElements(Environment*, Graph* graph, WORD which, short legendSide) {
    if (!graph) return failed;
    forgetPlaces(*graph, [&](short object) { return which == placeEverything || isAxisTitle(object); });
    if (which == placeEverything)
        graph->set(attribute::legendPosition, {}, short(std::clamp<short>(legendSide, 0, 2) + 1));
    return done;
}

short FixupAxisTitleLocation(Environment*, Graph* graph, short object, const char16_t*) {
    if (!graph) return failed;
    forgetPlaces(*graph, [&](short other) {
        return other == object || (object == object::dataTitle && other == object::dataTitle3D);
    });
    return done;
}

void dvPoint(Environment* environment, POINT* point) {
    if (environment && point) *point = environment->toVirtual(*point);
}

void dvRect(Environment* environment, RECT* box) {
    if (!environment || !box) return;
    const POINT a = environment->toVirtual({box->left, box->top}),
                b = environment->toVirtual({box->right, box->bottom});
    *box = {a.x, a.y, b.x, b.y};
}

void vdRect(Environment* environment, RECT* box) {
    if (environment && box) *box = environment->toDevice(*box);
}

}  // namespace varnock::chart
