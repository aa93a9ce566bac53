// Has the control draw the two pictures of a map instance, and draws them side by side.
#include "charts/maps/map_host.h"
#include "charts/maps/map_instance.h"
#include "format/objects/clip_scope.h"
#include "platform/drawing/draw_target.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

namespace {

// Converts hundredths of a millimetre to the units in which the control prints.
constexpr LONG mapPrintFactor = 2;

// Records what `paint` draws on a context of this size. The picture has the same size, whatever is drawn
// outside it.
template <class Paint>
MetafilePtr recordMapPicture(SIZE size, const RECT& clip, Paint paint) {
    // An inch has 2540 hundredths of a millimetre, so a context of this resolution makes one
    // drawing unit equal to one unit of the picture's size: 7000 units are 70 mm.
    constexpr LONG unitsPerInch = 2540;
    // An empty size gives null instead of a picture. `draw` tests each picture before it plays it,
    // so callers can store the result as it is.
    if (size.cx <= 0 || size.cy <= 0) return nullptr;
    const DeviceContextPtr like(new DeviceContext({{unitsPerInch, unitsPerInch}, size, size, {}}, nullptr));
    MetafileRecorder recorder({0, 0, size.cx, size.cy}, like.get());
    // An empty clip means no clipping at all, which the placeholder and the legend use.
    if (!isEmpty(clip)) recorder.context().intersectClip(clip);
    paint(ScopedHandle(&recorder.context()).get());
    return recorder.close();
}

// Shrinks the box to this ratio of width to height. The top left corner stays.
RECT fitInside(RECT box, double ratio) {
    // With a ratio of 2, a box of 300 by 100 needs a width of 200, which fits, so only the right
    // edge moves. With a ratio of 4 it would need 400, so the height shrinks to 300 / 4 = 75
    // instead. A ratio of 0 ends in the first branch with a width of 0, so the division below
    // isn't reached with it.
    if (box.height() * ratio <= box.width()) {
        box.right = box.left + truncatedMapNumber(box.height() * ratio);
    } else {
        box.bottom = box.top + truncatedMapNumber(box.width() / ratio);
    }
    return box;
}

// Enlarges the box about its centre to this ratio of width to height.
RECT fitCovering(RECT box, double ratio) {
    const auto grow = [](LONG& low, LONG& high, double wanted) {
        const LONG length = truncatedMapNumber(wanted);
        // Half of the growth goes to the low side, and `high` is then derived from `low`, so the
        // length is exact even if the growth is odd: 0 to 100 with a wanted length of 151 becomes
        // -25 to 126.
        low -= (length - (high - low)) / 2;
        high = low + length;
    };
    // One side keeps its length and the other grows, so the result contains the old box. A box of
    // 100 by 100 with a ratio of 2 becomes 200 wide, from -50 to 150.
    if (box.height() * ratio >= box.width()) {
        grow(box.left, box.right, box.height() * ratio);
    } else {
        grow(box.top, box.bottom, box.width() / ratio);
    }
    return box;
}

// Takes the target in device units but the clip in the units of the context, so a caller converts
// only the first of them.
void playMapPicture(CZDrawContext& context, const Metafile& picture, const RECT& device, const RECT& clip) {
    const ClipScope scope(context, clip);
    picture.play(*context.device(), device);
}

bool fitsCachedSize(const DSMapInstance& instance, SIZE size) {
    return size.cx <= instance.cachedSize.cx && size.cy <= instance.cachedSize.cy;
}

}  // namespace

// --- Creating the pictures

void DSMapControl::makePlaceholder() {
    constexpr SIZE size{7000, 6000};
    // Printing draws the current state of the control, so the layers and the empty title must be
    // set before the recording. Nothing here sets them back.
    control_.call(&IMapControl::put_LayerSet, map::placeholderLayerSet);
    control_.call(&IMapControl::put_TitleText, CString());
    placeholder_ = recordMapPicture(size, {}, [&](Handle context) {
        control_.call(&IMapControl::Print, context, 0, 0, size.cx, size.cy);
    });
}

// Makes only what is missing or too small. Without a value grid or a theme it does nothing, so
// `applyTheme` must have set `theme_` before. The fonts come first, because both pictures are
// drawn with them and the size of the legend depends on them.
ErrorNumber DSMapControl::createImage(SIZE size) {
    return guardedMapCall([&] {
        DSMapInstance& map = instance();
        if (!map.hasValueGrid() || !theme_) return;
        useJapaneseFonts();
        // Decided once, before either picture is made, so that both go by the same old size. The
        // new size is stored last and replaces the old one, even if one side is now smaller: after
        // 400 by 300, a request for 500 by 200 stores 500 by 200.
        const bool fits = fitsCachedSize(map, size);
        if (!map.mapPicture || !fits) createMapImage(size);
        if (!map.legendPicture || !fits) createLegendImage(size);
        if (!fits) map.cachedSize = size;
    });
}

void DSMapControl::createMapImage(SIZE size) {
    DSMapInstance& map = instance();
    // The legend gets a picture of its own, so it must not appear in this one. `createLegendImage`
    // makes it visible again if the style asks for it.
    theme_.get(&IMapTheme::get_Legend).call(&IMapLegend::put_Visible, false);
    const RECT box = map.getMapBox({0, 0, size.cx, size.cy});
    const SIZE shown = twipsToHiMetric(SIZE{box.width() * mapPrintFactor, box.height() * mapPrintFactor});
    // The picture has the proportions of the whole map, not those of the visible box. If 4000 by
    // 3000 is shown and the aspect is 2, `whole` goes from -1000 to 5000 and is 6000 wide. The
    // clip below moves the visible part to the picture's origin: 1000 to 5000.
    const RECT whole = fitCovering({0, 0, shown.cx, shown.cy}, map.mapAspect);
    // Tells the control which part stays visible, so that its title and labels aren't cropped.
    const RECT clip{-whole.left, -whole.top, shown.cx - whole.left, shown.cy - whole.top};
    map.mapPicture = recordMapPicture({whole.width(), whole.height()}, clip, [&](Handle context) {
        control_.call(&IMapControl::Print, context, 0, 0, whole.width(), whole.height());
    });
}

void DSMapControl::createLegendImage(SIZE size) {
    DSMapInstance& map = instance();
    const MapSettings& style = map.getMapStyle();
    // Cleared before the early return, so that a legend which is switched off doesn't leave its
    // old picture behind.
    map.legendPicture = nullptr;
    // The layout is read from files without a check, so it can exceed the enumeration, and such
    // values end here. `none` itself goes on, with an invisible legend.
    if (!style.showLegend || style.legendLayout > MapLegendLayout::none) return;

    const auto legend = theme_.get(&IMapTheme::get_Legend);
    if (style.customLegendTitles) {
        legend.call(&IMapLegend::put_Title, style.legendTitle);
        legend.call(&IMapLegend::put_Subtitle, style.legendSubtitle);
    }
    legend.call(&IMapLegend::put_Visible, style.legendLayout != MapLegendLayout::none);
    legend.call(&IMapLegend::put_Compact, style.legendLayout == MapLegendLayout::compact);

    // Sets the fonts and sizes first, because the size of the legend depends on them.
    const auto settings = theme_.get(&IMapTheme::get_Settings);
    // Both sizes are put back at the end, because the same theme draws the map: without that, its
    // next picture would have pies or bars of the default size.
    const double chartSize = settings.get(&IMapThemeSettings::get_ChartSize);
    const double chartWidth = settings.get(&IMapThemeSettings::get_ChartWidth);
    if (const auto type = theme_.get(&IMapTheme::get_Type); type == map::pieTheme || type == map::barTheme) {
        const bool isPie = type == map::pieTheme;
        setFontSize(legend.get(&IMapLegend::get_TitleLook), isPie ? 13.2 : 12);
        setFontSize(legend.get(&IMapLegend::get_SubtitleLook), isPie ? 12.2 : 10.2);
        setFontSize(legend.get(&IMapLegend::get_EntryLook), isPie ? 12.2 : 10.2);
        // Undoes the scaling of `configureTheme` while the legend is measured and painted, so that
        // its size doesn't depend on the size of the charts in the map.
        settings.call(&IMapThemeSettings::put_ChartSize, map::defaultChartSize);
        settings.call(&IMapThemeSettings::put_ChartWidth, map::defaultChartSize);
    }
    const double height = legend.get(&IMapLegend::get_Height);
    // A legend of 200 by 400 has an aspect of 0.5, so a height of 2880 twips gives a width of
    // 1440. Without a height the aspect is 0, the extent has no width and no picture is recorded.
    // `draw` then gives the whole rectangle to the map.
    map.legendAspect = height > 0 ? legend.get(&IMapLegend::get_Width) / height : 0;
    const SIZE extent = twipsToHiMetric(SIZE{truncatedMapNumber(size.cy * map.legendAspect), size.cy});
    map.legendPicture = recordMapPicture(extent, {}, [&](Handle context) {
        legend.call(&IMapLegend::Paint, context, 0, 0, extent.cx, extent.cy);
    });
    settings.call(&IMapThemeSettings::put_ChartSize, chartSize);
    settings.call(&IMapThemeSettings::put_ChartWidth, chartWidth);
}

void DSMapControl::useJapaneseFonts() {
    constexpr LCID primaryLanguageBits = 0x3FF, japanese = 17;
    // The low ten bits of a locale identifier are the primary language, whatever the region: 1041
    // & 0x3FF is 17.
    if ((userLocaleId() & primaryLanguageBits) != japanese) return;
    const auto name = [](const MapPart<IMapLook>& look) {
        look.get(&IMapLook::get_TextFont).call(&IFontDisp::put_Name, CString(u"ＭＳ Ｐゴシック"));
    };
    const auto legend = theme_.get(&IMapTheme::get_Legend);
    for (const auto member : {&IMapLegend::get_TitleLook, &IMapLegend::get_SubtitleLook,
                              &IMapLegend::get_CompactTitleLook, &IMapLegend::get_EntryLook})
        name(legend.get(member));
    for (const auto& layer : allLayers()) name(layer.get(&IMapLayer::get_Labels).get(&IMapLabels::get_Look));
    name(control_.get(&IMapControl::get_Title).get(&IMapTitle::get_TextStyle));
}

// --- Drawing the pictures

void DSMapControl::draw(CZDrawContext& context, const RECT& rect, const DSMapInstance* instance,
                        Pictures which) const {
    // Draws only the pictures that `createImage` has left in the instance and makes none itself. A
    // given instance takes precedence over the control's own.
    const DSMapInstance* map = instance ? instance : getMapInstance();
    if (!context.device()) return;
    // The placeholder stands for the whole object, so a request for only the map or only the
    // legend doesn't show it.
    if (which == Pictures::both && (!map || !map->hasMap)) {
        constexpr LONG inset = 3;
        const RECT box = context.toDeviceRect(rect);
        // The margin is taken off after the conversion to device units, so it stays 3 units wide
        // at every scale. A box of 6 units or less has no room left and shows nothing.
        const RECT inner{box.left + inset, box.top + inset, box.right - inset, box.bottom - inset};
        if (placeholder_ && !isEmpty(inner)) playMapPicture(context, *placeholder_, inner, rect);
        return;
    }
    if (!map) return;

    const RECT mapBox = map->legendAspect > 0 ? map->getMapBox(rect) : rect;
    // If the map box equals the rectangle, there is no room beside it for a legend. Otherwise the
    // legend goes to the right of the map, aligned with its top.
    if (map->legendPicture && which != Pictures::map && mapBox != rect) {
        const RECT legendBox =
            fitInside({mapBox.right, rect.top, rect.right, rect.bottom}, map->legendAspect);
        context.fillRect(legendBox, Brush::solid(white));
        playMapPicture(context, *map->legendPicture, context.toDeviceRect(legendBox), legendBox);
    }
    // The target is larger than the map box if the proportions differ, and the clip cuts off the
    // excess. This matches the visible part that `createMapImage` gave to the control.
    if (map->mapPicture && which != Pictures::legend)
        playMapPicture(context, *map->mapPicture, context.toDeviceRect(fitCovering(mapBox, map->mapAspect)),
                       mapBox);
}

}  // namespace varnock
