// The common parts of the control's automation objects, and the functions that create them.
#pragma once

#include "binding.h"
#include "platform/com/automates.h"
#include "platform/drawing/device_context.h"
#include "platform/objects/exceptions.h"

namespace varnock::map {

template <class Interface>
using MapObject = Automates<CCmdTarget, Interface>;

// An error that members throw, and whose code the call returns.
struct Refusal {
    HRESULT code = E_INVALIDARG;
};

inline void require(bool holds) {
    if (!holds) throw Refusal{};
}

// Runs `action` and returns exceptions as error codes, because none may leave the module.
HRESULT perform(auto action) noexcept {
    try {
        action();
        return S_OK;
    } catch (const Refusal& refusal) {
        return refusal.code;
    } catch (const COleException& failure) {
        return failure.status;
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (...) {
        return E_FAIL;
    }
}

template <class T>
HRESULT answer(T* out, auto compute) noexcept {
    if (!out) return E_POINTER;
    *out = {};
    return perform([&] {
        auto value = compute();
        if constexpr (std::is_same_v<decltype(value), CString>) {
            *out = Bstr(value).detach();
        } else if constexpr (std::is_same_v<decltype(value), bool>) {
            *out = variantBool(value);
        } else if constexpr (std::is_pointer_v<T> || std::is_same_v<T, VARIANT>) {
            *out = value.detach();
        } else {
            *out = static_cast<T>(value);
        }
    });
}

// Define the functions that return and change a property. In `MAP_PUT`, `statement` can use the new value as
// `value`.
#define MAP_GET(Name, Type, expression)                 \
    HRESULT get_##Name(Type* out) override {            \
        return answer(out, [&] { return expression; }); \
    }
#define MAP_PUT(Name, Type, statement)        \
    HRESULT put_##Name(Type value) override { \
        return perform([&] { statement; });   \
    }
#define MAP_PROPERTY(Name, Type, member) \
    MAP_GET(Name, Type, member)          \
    MAP_PUT(Name, Type, member = value)
// A setting that hosts may change, but that has no effect on this control's pictures.
#define MAP_WITHOUT_EFFECT(Name, Type)  \
    HRESULT put_##Name(Type) override { \
        return S_OK;                    \
    }
// Always returns false: the control has no window, so users never confirm anything.
#define MAP_DIALOG                                                     \
    HRESULT ShowDialog(VARIANT, VARIANT, VARIANT_BOOL* out) override { \
        return answer(out, [] { return false; });                      \
    }

template <class Object, class... Arguments>
CountedPtr<Object> make(Arguments&&... arguments) {
    return new Object(std::forward<Arguments>(arguments)...);
}

// --- Arguments

// Returns `fallback` for an argument that is missing or isn't a number.
double numberIn(const VARIANT& value, double fallback = 0);
LONG wholeNumberIn(const VARIANT& value, LONG fallback = 0);
CString textIn(const VARIANT& value);
// Throws if the value can't be a place or a length on earth.
double finiteNumber(double value);
// Converts an index that counts from 1. Throws if the collection has no such item.
std::size_t indexIn(const VARIANT& value, std::size_t count);

// Returns the object behind the interface. Throws if it is of another class, such as one of the host's.
template <class Object>
Object& ownObject(IDispatch* given) {
    auto* object = dynamic_cast<Object*>(given);
    require(object);
    return *object;
}

// Calls `draw` with the context and the rectangle, unless the rectangle is empty.
void drawInto(LONG context, LONG x, LONG y, LONG width, LONG height, auto draw) {
    constexpr LONG farthest = 1 << 28;
    const DeviceContextPtr device = HandleTable::instance().find<DeviceContext>(context);
    require(device && std::max({x, y, width, height}) < farthest && std::min(x, y) > -farthest);
    if (width > 0 && height > 0) draw(*device, RECT{x, y, x + width, y + height});
}

// --- Functions that create objects in other files

CountedPtr<IMapRectangle> makeRectangle(const Box& box = {});
Box boxOf(IMapRectangle* rectangle);
CountedPtr<IMapPoint> makePoint();
Point placeOf(IMapPoint* point);
CountedPtr<IMapCoordSys> makeCoordSys();
CountedPtr<IMapDatum> makeDatum();
CountedPtr<IMapAffine> makeAffine();

CountedPtr<IMapLook> viewOfLook(LookPtr look);
CountedPtr<IMapLayers> viewOfLayers(MapPtr map);
CountedPtr<IMapLayer> viewOfLayer(MapPtr map, LayerPtr layer);
CountedPtr<IMapFeatureFactory> makeFeatureFactory();

CountedPtr<IMapFields> makeFields(std::vector<Field> fields = {});
CountedPtr<IMapDatasets> viewOfDatasets(MapPtr map);
CountedPtr<IMapCandidates> viewOfCandidates(std::vector<Candidate> candidates);

}  // namespace varnock::map
