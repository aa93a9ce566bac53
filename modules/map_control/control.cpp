// The control itself, and the function that creates the module's objects.
#include <cmath>

#include "drawing.h"
#include "objects.h"

namespace varnock::map {
namespace {

double visibleWidth(double value) {
    require(finiteNumber(value) > 0);
    return std::max(value, 1.0);
}

class TitleObject final : public MapObject<IMapTitle> {
public:
    explicit TitleObject(MapPtr map) : map_(std::move(map)) {}

    MAP_GET(TextStyle, IMapLook*, viewOfLook(map_->titleLook))

private:
    MapPtr map_;
};

class ControlObject final : public MapObject<IMapControl> {
public:
    MAP_GET(Layers, IMapLayers*, viewOfLayers(map_))
    MAP_GET(Datasets, IMapDatasets*, viewOfDatasets(map_))
    MAP_GET(FeatureFactory, IMapFeatureFactory*, makeFeatureFactory())
    MAP_GET(Title, IMapTitle*, make<TitleObject>(map_))
    MAP_PUT(TitleText, BSTR, map_->title = bstrView(value))
    MAP_PUT(BackColour, LONG, map_->backColour = static_cast<COLORREF>(value) & white)
    MAP_PUT(Events, IMapControlEvents*, map_->events = value)
    MAP_PROPERTY(CoordSys, IMapCoordSys*, coordSys_)
    MAP_PROPERTY(MatchSetting, std::int16_t, matchSetting_)
    MAP_WITHOUT_EFFECT(ValueCoordSys, IMapCoordSys*)
    MAP_WITHOUT_EFFECT(Tool, LONG)
    MAP_WITHOUT_EFFECT(RedrawsAtOnce, VARIANT_BOOL)

    MAP_GET(Zoom, double, map_->zoom)
    MAP_PUT(Zoom, double, map_->zoom = visibleWidth(value))
    MAP_GET(CentreX, double, map_->centre.x)
    MAP_PUT(CentreX, double, map_->centre.x = finiteNumber(value))
    MAP_GET(CentreY, double, map_->centre.y)
    MAP_PUT(CentreY, double, map_->centre.y = finiteNumber(value))
    MAP_PUT(Bounds, IMapRectangle*, map_->showWhole(boxOf(value)))

    HRESULT put_LayerSet(BSTR name) override {
        map_->removeLayers();
        map_->isPlaceholder = bstrView(name) == placeholderLayerSet;
        return map_->isPlaceholder || bstrView(name).empty() ? S_OK : E_INVALIDARG;
    }
    HRESULT Resize(LONG width, LONG height) override {
        map_->controlSize = {std::max(1.0, 1.0 * width), std::max(1.0, 1.0 * height)};
        return S_OK;
    }
    HRESULT ZoomTo(double zoom, double x, double y) override {
        return perform([&] { map_->zoomTo(visibleWidth(zoom), {finiteNumber(x), finiteNumber(y)}); });
    }
    HRESULT ConvertPoint(float* x, float* y, double* east, double* north, std::int16_t direction) override {
        if (!x || !y || !east || !north) return E_POINTER;
        const Mapping view = map_->viewOn(map_->controlSize);
        if (direction == controlToMap) {
            const Point point = view.inverse()(Point{*x, *y});
            *east = point.x;
            *north = point.y;
        } else {
            const Point point = view(Point{*east, *north});
            *x = static_cast<float>(point.x);
            *y = static_cast<float>(point.y);
        }
        return S_OK;
    }
    HRESULT Print(LONG context, LONG x, LONG y, LONG width, LONG height) override {
        return perform([&] {
            drawInto(context, x, y, width, height,
                     [&](DeviceContext& device, const RECT& rect) { printMap(*map_, device, rect); });
        });
    }

private:
    MapPtr map_ = std::make_shared<Map>();
    CountedPtr<IMapCoordSys> coordSys_ = makeCoordSys();
    std::int16_t matchSetting_ = 0;
};

CountedPtr<IDispatch> makeObjectFor(const IID& id) {
    if (id == IMapControl::iid) return make<ControlObject>();
    if (id == IMapFields::iid) return makeFields();
    if (id == IMapRectangle::iid) return makeRectangle();
    if (id == IMapPoint::iid) return makePoint();
    if (id == IMapCoordSys::iid) return makeCoordSys();
    if (id == IMapDatum::iid) return makeDatum();
    if (id == IMapAffine::iid) return makeAffine();
    throw Refusal{E_NOINTERFACE};
}

}  // namespace

double numberIn(const VARIANT& value, double fallback) {
    Variant number;
    return value.vt == VT_EMPTY || failed(variantChangeType(number, value, 0, VT_R8)) ? fallback : number.r8;
}

LONG wholeNumberIn(const VARIANT& value, LONG fallback) {
    Variant number;
    return value.vt == VT_EMPTY || failed(variantChangeType(number, value, 0, VT_I4)) ? fallback : number.i4;
}

CString textIn(const VARIANT& value) {
    return value.vt == VT_BSTR ? bstrView(value.text) : TextView();
}

double finiteNumber(double value) {
    require(std::abs(value) < 1e12);
    return value;
}

std::size_t indexIn(const VARIANT& value, std::size_t count) {
    const LONG index = wholeNumberIn(value);
    if (index < 1 || static_cast<std::size_t>(index) > count) throw Refusal{DISP_E_BADINDEX};
    return static_cast<std::size_t>(index - 1);
}

extern "C" [[gnu::visibility("default")]] HRESULT createMapObject(const IID& id, void** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    return perform([&] { makeObjectFor(id)->QueryInterface(id, out); });
}

}  // namespace varnock::map
