// Shows a dataset with the theme of the map's style.
#include "charts/maps/map_host.h"
#include "charts/maps/map_instance.h"
#include "charts/maps/map_object.h"

namespace varnock {

namespace {

// The table follows the numbers of `MapThemeKind`, so a new kind needs an entry at its own index.
// Numbers past the end give the range theme.
map::ThemeType themeTypeOf(MapThemeKind kind) {
    constexpr map::ThemeType types[] = {map::rangeTheme, map::dotTheme, map::symbolTheme, map::pieTheme,
                                        map::barTheme};
    const auto index = static_cast<std::size_t>(kind);
    return index < std::size(types) ? types[index] : map::rangeTheme;
}

// `quantiles` has no entry in the table: its number 4 is just past the end and takes the fallback,
// as does any unknown number.
map::Distribution distributionOf(MapDistribution code) {
    constexpr map::Distribution methods[] = {map::equalCounts, map::equalRanges, map::naturalBreaks,
                                             map::standardDeviation};
    const auto index = static_cast<std::size_t>(code);
    return index < std::size(methods) ? methods[index] : map::quantiles;
}

void applyMapRanges(const MapSettings& style, const MapPart<IMapTheme>& theme) {
    constexpr std::int16_t betweenColours = 1;
    const auto settings = theme.get(&IMapTheme::get_Settings);
    settings.call(&IMapThemeSettings::put_RangeCount, style.rangeCount);
    settings.call(&IMapThemeSettings::put_KeepsEmptyRanges, style.rangeFlag);
    theme.get(&IMapTheme::get_Legend).call(&IMapLegend::put_ListsEmptyRanges, style.rangeFlag);
    settings.call(&IMapThemeSettings::put_Blending, betweenColours);
    const auto colour = [&](LONG range, COLORREF value) {
        // Ranges are counted from 1. Only the first and the last get a colour from the style; the
        // blending mode set above is for the ranges between them.
        const auto ranges = settings.get(&IMapThemeSettings::get_Ranges);
        ranges.get(&IMapRanges::Item, range).get(&IMapRange::get_Look).call(&IMapLook::put_FillColour, value);
    };
    colour(1, style.startColor);
    // Asks the control for the count instead of using `rangeCount`, so that the index is that of
    // the last range it really has.
    colour(settings.get(&IMapThemeSettings::get_RangeCount), style.endColor);
    settings.call(&IMapThemeSettings::put_Distribution, distributionOf(style.distributionCode));
}

void applyMapSymbols(const MapSymbolStyle& symbol, const MapPart<IMapLook>& look) {
    look.call(&IMapLook::put_SymbolKind, symbol.symbolKind);
    look.call(&IMapLook::put_SymbolName, symbol.symbolName);
    look.call(&IMapLook::put_FirstSymbolFlag, symbol.firstSymbolFlag);
    look.call(&IMapLook::put_SymbolSize, symbol.symbolSize);
    look.call(&IMapLook::put_SecondSymbolFlag, symbol.secondSymbolFlag);
    look.call(&IMapLook::put_SymbolCharacter, symbol.symbolCharacter);
    // The first colour of the style is the edge of the symbol and the second is its own colour.
    look.call(&IMapLook::put_SymbolEdgeColour, symbol.firstSymbolColor);
    look.call(&IMapLook::put_SymbolColour, symbol.secondSymbolColor);
    look.call(&IMapLook::put_ThirdSymbolFlag, symbol.thirdSymbolFlag);
    look.call(&IMapLook::put_FourthSymbolFlag, symbol.fourthSymbolFlag);
    look.call(&IMapLook::put_SymbolNumber, symbol.symbolNumber);
    look.call(&IMapLook::put_FifthSymbolFlag, symbol.fifthSymbolFlag);

    const MapSymbolFont& wanted = symbol.symbolFont;
    const auto font = look.get(&IMapLook::get_SymbolFont);
    font.call(&IFontDisp::put_Name, wanted.name);
    // A `CY` is a 64-bit integer scaled by 10,000, which is also the unit of `size`. The bits can
    // therefore be taken over unchanged: 180000 is 18 points.
    font.call(&IFontDisp::put_Size, std::bit_cast<CY>(wanted.size));
    font.call(&IFontDisp::put_Bold, wanted.bold);
    font.call(&IFontDisp::put_Italic, wanted.italic);
    font.call(&IFontDisp::put_Underline, wanted.underline);
    font.call(&IFontDisp::put_Strikethrough, wanted.strikethrough);
    font.call(&IFontDisp::put_Weight, wanted.weight);
    font.call(&IFontDisp::put_Charset, wanted.characterSet);
}

}  // namespace

// Replaces the themes of the dataset by one that fits the style and keeps it in `theme_`, on which
// `createImage` and the legend depend. The dataset and the data layer must exist before.
void DSMapControl::applyTheme() {
    const auto fields = createMapPart<IMapFields>();
    const LONG count = dataset_.get(&IMapDataset::get_Fields).get(&IMapFields::get_Count);
    // The first field is left out of the theme: a dataset with three fields gives it the second
    // and the third.
    for (LONG field = 2; field <= count; ++field)
        fields.call(&IMapFields::Add, field, CString(), LONG{map::keepValues}, Variant::missing());

    // Replaces pies and bars by ranges if a map of the report's groups has only one group field: pies and
    // bars compare the groups of a second field.
    const RDMapObject& object = instance().mapObject();
    // This is a reference, so a replacement below changes the style itself. `MapValues::read`
    // chooses its columns by the same member.
    MapThemeKind& kind = instance().getMapStyle().themeKind;
    if (object.hasValueGridKind(ValueGridKind::group) &&
        object.getValueGridDefinition()->getConditionCount() == 1 &&
        (kind == MapThemeKind::pies || kind == MapThemeKind::bars))
        kind = MapThemeKind::ranges;

    map::ThemeType type = themeTypeOf(kind);
    // Points have no area to fill, so they get symbols whatever the style says. Only the local
    // `type` changes here, and the kind in the style stays as it was.
    if (dataLayer_.get(&IMapLayer::get_ShapeKind) == map::pointShapes) {
        type = map::symbolTheme;
        dataLayer_.call(&IMapLayer::put_LimitedByZoom, false);
        dataLayer_.call(&IMapLayer::put_Labelled, false);
    }
    const auto themes = dataset_.get(&IMapDataset::get_Themes);
    // Without this, each further call would add another theme to the ones already there.
    themes.call(&IMapThemes::RemoveAll);
    theme_ =
        themes.get(&IMapThemes::Add, LONG{type}, fields.variant(), Variant::missing(), Variant::missing());
    // Works on `theme_`, so it has to follow the assignment above.
    configureTheme();
}

// Goes by the type of the theme that was really created, not by the kind in the style, because
// `applyTheme` may have chosen symbols for a layer of points.
void DSMapControl::configureTheme() {
    const DSMapInstance& map = instance();
    const MapSettings& style = map.getMapStyle();
    const auto settings = theme_.get(&IMapTheme::get_Settings);
    // Multiplies the size that the control has at the moment, so it must run once for each new
    // theme: a second run would scale the result again. A size of 100 with a scale of 1.5 becomes
    // 300 for large charts and 75 for small ones.
    const auto scaleSize = [&](MapChartSize size) {
        settings.call(&IMapThemeSettings::put_ChartSize, settings.get(&IMapThemeSettings::get_ChartSize) *
                                                             map.themeScales[0] * sizeFactorOf(size));
    };
    switch (theme_.get(&IMapTheme::get_Type)) {
        case map::rangeTheme:
            return applyMapRanges(style, theme_);
        case map::barTheme:
            scaleSize(style.barSize);
            // The width of bars has its own scale and doesn't depend on the size chosen in the
            // style.
            return settings.call(&IMapThemeSettings::put_ChartWidth,
                                 settings.get(&IMapThemeSettings::get_ChartWidth) * map.themeScales[1]);
        case map::pieTheme:
            scaleSize(style.pieSize);
            return settings.call(&IMapThemeSettings::put_PiesShowTotals, style.pieFlag);
        case map::symbolTheme:
            return applyMapSymbols(style.symbolStyle, settings.get(&IMapThemeSettings::get_SymbolLook));
        case map::dotTheme:
            // Only 1 gives large dots. Any other stored number counts as 0.
            return settings.call(&IMapThemeSettings::put_LargeDots, style.dotFlag == 1 ? 1 : 0);
    }
}

}  // namespace varnock
