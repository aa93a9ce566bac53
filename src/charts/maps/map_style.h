// The style of a map: the kind of theme with its settings, and the legend.
#pragma once

#include "foundation/objects/object_root.h"
#include "platform/base/counted.h"
#include "platform/text/string.h"

namespace varnock {

class RecordFields;

// The numbers of these four enumerations are stored.
enum class MapThemeKind : WORD { ranges = 0, dots = 1, symbols = 2, pies = 3, bars = 4 };
enum class MapDistribution : WORD {
    equalCounts = 0,
    equalRanges = 1,
    naturalBreaks = 2,
    standardDeviation = 3,
    quantiles = 4
};
enum class MapChartSize : WORD { small = 0, medium = 1, large = 2 };
enum class MapLegendLayout : WORD { full = 0, compact = 1, none = 2 };

// Returns the size relative to `medium`, which is 1.
double sizeFactorOf(MapChartSize size);

struct MapSymbolFont {
    CString name = u"Map Symbols";
    // Points times 10,000.
    std::int64_t size = 180000;
    bool bold = false;
    bool italic = false;
    bool underline = false;
    bool strikethrough = false;
    std::int16_t weight = 400;
    std::int16_t characterSet = 0;

    friend bool operator==(const MapSymbolFont&, const MapSymbolFont&) = default;
};

// The map control gets all of these values and defines what they mean.
struct MapSymbolStyle {
    LONG symbolKind = 0;
    CString symbolName;
    bool firstSymbolFlag = false;
    LONG symbolSize = 14;
    bool secondSymbolFlag = false;
    std::int16_t symbolCharacter = 35;
    MapSymbolFont symbolFont;
    COLORREF firstSymbolColor = 0xFFFFFF;
    COLORREF secondSymbolColor = 0xFF0000;
    bool thirdSymbolFlag = false;
    bool fourthSymbolFlag = false;
    std::int16_t symbolNumber = 0;
    bool fifthSymbolFlag = false;

    void fields(RecordFields& record);
    friend bool operator==(const MapSymbolStyle&, const MapSymbolStyle&) = default;
};

// Files contain only the theme settings for `themeKind`.
struct MapSettings {
    CString mapTitle;
    MapThemeKind themeKind = MapThemeKind::ranges;

    MapDistribution distributionCode = MapDistribution::equalCounts;
    std::int16_t rangeCount = 5;
    // Whether ranges without values are kept, also in the legend.
    bool rangeFlag = true;
    COLORREF startColor = 0x000000;
    COLORREF endColor = 0xFFFFFF;
    // 1 for large dots.
    WORD dotFlag = 0;
    MapSymbolStyle symbolStyle;
    MapChartSize pieSize = MapChartSize::medium;
    // Whether the size of a pie represents its total.
    bool pieFlag = true;
    MapChartSize barSize = MapChartSize::medium;

    bool showLegend = true;
    MapLegendLayout legendLayout = MapLegendLayout::full;
    CString legendTitle;
    CString legendSubtitle;
    bool customLegendTitles = false;
    // Saved, but not used.
    LONG styleOption = 1;

    friend bool operator==(const MapSettings&, const MapSettings&) = default;
};

// Shared by a map's definition and its instances.
class RDMapStyle final : public CZObject, public Counted<RDMapStyle>, public MapSettings {
    VARNOCK_RUNTIME_CLASS(RDMapStyle)

    RDMapStyle() = default;

    void copyFrom(const MapSettings& other) { static_cast<MapSettings&>(*this) = other; }

    // `save` and `load` fail with notSupported for an unknown kind of theme.
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);

private:
    void fields(RecordFields& record);
    void themeFields(RecordFields& record);
};

}  // namespace varnock
