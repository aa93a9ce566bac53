// Converts points in a map's rectangle to positions on the map, to find regions and to move the view.
#include <algorithm>

#include "charts/maps/map_host.h"
#include "charts/maps/map_instance.h"
#include "foundation/text/number_text.h"

namespace varnock {

// Converts a point in the map's box to a position on the map. The control has the same centre as the box, but
// may be wider or higher if its proportions differ.
DSMapControl::Place DSMapControl::boxPointToMap(POINT point, const RECT& rect) const {
    // One scale serves both directions, so the map isn't distorted, and the halved remainder
    // centres the box in the control. With a 200 by 100 box and a 400 by 400 control, the scale is
    // min(2, 4) = 2, and the point (50, 25) becomes (100, 150).
    const RECT box = instance().getMapBox(rect);
    // The scale divides by the box's width and height, so neither may be zero. The callers run
    // this inside guardedMapCall.
    if (isEmpty(box)) throw MapCallFailure{};
    const double scale = std::min(1.0 * controlSize_.cx / box.width(), 1.0 * controlSize_.cy / box.height());
    auto x = static_cast<float>(point.x * scale + (controlSize_.cx - box.width() * scale) / 2);
    auto y = static_cast<float>(point.y * scale + (controlSize_.cy - box.height() * scale) / 2);
    Place place;
    control_.call(&IMapControl::ConvertPoint, &x, &y, &place.x, &place.y, map::controlToMap);
    return place;
}

// --- Hits

MapPart<IMapFeature> DSMapControl::featureAt(POINT point, const RECT& rect) const {
    // Without a map the result is an empty part, which callers test before they use it.
    if (!instance().hasMap) return {};
    const Place place = boxPointToMap(DSMapInstance::mapPoint(rect, point), rect);
    const auto spot = createMapPart<IMapPoint>();
    spot.call(&IMapPoint::Set, place.x, place.y);
    const auto found = dataLayer_.get(&IMapLayer::FeaturesAt, spot);
    // The collection counts from 1. Where several features overlap, the first one is taken.
    return found.get(&IMapFeatures::get_Count) > 0 ? found.get(&IMapFeatures::Item, LONG{1})
                                                   : MapPart<IMapFeature>();
}

std::optional<CString> DSMapControl::hitTest(POINT point, const RECT& rect) const {
    std::optional<CString> text;
    guardedMapCall([&] {
        const auto type = theme_.get(&IMapTheme::get_Type);
        // Pie and bar themes skip the lookup, so they get no text here.
        const auto feature =
            type == map::pieTheme || type == map::barTheme ? MapPart<IMapFeature>() : featureAt(point, rect);
        if (!feature) return;
        text = feature.get(&IMapFeature::get_Key);
        const LONG row = feature.get(&IMapFeature::get_Number);
        // A value is added only if the dataset has exactly two fields and the row has a name.
        // Otherwise the text remains the feature's key.
        if (dataset_.get(&IMapDataset::get_Fields).get(&IMapFields::get_Count) != 2 || !nameInRow(row))
            return;
        Variant value = dataset_.get(&IMapDataset::get_Cell, row, LONG{2});
        // An empty variant would convert to 0 and look like a real value, so it adds nothing.
        if (value.vt == VT_BSTR) {
            *text += value.textView();
        } else if (value.vt != VT_EMPTY && !failed(variantChangeType(value, value, 0, VT_R8))) {
            *text += u" : " + formatShortDecimal(value.r8);
        }
    }).ignore();
    return text;
}

// Prefers the name in the feature's row and falls back on its key. Unlike hitTest, it looks up
// features in pie and bar themes too.
std::optional<CString> DSMapControl::findFeature(POINT point, const RECT& rect) const {
    std::optional<CString> name;
    guardedMapCall([&] {
        if (const auto feature = featureAt(point, rect))
            name =
                nameInRow(feature.get(&IMapFeature::get_Number)).value_or(feature.get(&IMapFeature::get_Key));
    }).ignore();
    return name;
}

// --- Moving

// Moves the view, and drops the pictures, which show the previous one.
void DSMapControl::moveView(double width, Place centre) {
    DSMapInstance& map = instance();
    control_.call(&IMapControl::ZoomTo, width, centre.x, centre.y);
    // restoreView gives these stored numbers back to the control, so they must change together
    // with its view.
    map.geoset.zoom = width;
    map.geoset.centre = {truncatedMapNumber(centre.x), truncatedMapNumber(centre.y)};
    map.mapPicture = map.legendPicture = nullptr;
}

void DSMapControl::pan(POINT distance, const RECT& rect) {
    guardedMapCall([&] {
        // A converted point includes the centring offset and the map's own origin. Subtracting the
        // converted zero point cancels both and leaves the pure distance, which is taken from the
        // centre so that the map follows the drag.
        const Place to = boxPointToMap(distance, rect), from = boxPointToMap({}, rect);
        moveView(control_.get(&IMapControl::get_Zoom),
                 {control_.get(&IMapControl::get_CentreX) - (to.x - from.x),
                  control_.get(&IMapControl::get_CentreY) - (to.y - from.y)});
    }).ignore();
}

void DSMapControl::zoom(POINT point, const RECT& rect, double factor) {
    // Written as a negation so that NaN is refused as well as zero and negative factors.
    if (!(factor > 0)) return;
    guardedMapCall([&] {
        // The point is converted before the control zooms, so it refers to the view the user saw,
        // and it becomes the new centre. A factor of 2 turns a width of 100 into 50.
        moveView(control_.get(&IMapControl::get_Zoom) / factor, boxPointToMap(point, rect));
        const auto type = theme_.get(&IMapTheme::get_Type);
        if (type != map::pieTheme && type != map::barTheme) return;
        DSMapInstance& map = instance();
        const auto settings = theme_.get(&IMapTheme::get_Settings);
        const MapChartSize size =
            type == map::pieTheme ? map.getMapStyle().pieSize : map.getMapStyle().barSize;
        // Stored relative to the style's size: with a size factor of 2 and a chart size of three
        // times the default, the scale is 1.5.
        map.themeScales[0] =
            settings.get(&IMapThemeSettings::get_ChartSize) / (sizeFactorOf(size) * map::defaultChartSize);
        if (type == map::barTheme)
            map.themeScales[1] = settings.get(&IMapThemeSettings::get_ChartWidth) / map::defaultChartSize;
    }).ignore();
}

void DSMapControl::restoreView() {
    guardedMapCall([&] {
        const DSGeoset& geoset = instance().geoset;
        control_.call(&IMapControl::put_CentreX, geoset.centre.x);
        control_.call(&IMapControl::put_CentreY, geoset.centre.y);
        control_.call(&IMapControl::put_Zoom, geoset.zoom);
    }).ignore();
}

}  // namespace varnock
