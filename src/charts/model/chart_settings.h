// Settings of a chart's style that are plain values. The numbers of the enumerations are stored.
#pragma once

#include <array>

#include "platform/fonts/device_font.h"
#include "platform/text/string.h"

namespace varnock {

enum class ChartTitle { title, subtitle, footnote, groups, data, series };
enum class ChartFont {
    title,
    subtitle,
    footnote,
    groupTitle,
    dataTitle,
    seriesTitle,
    legend,
    groupLabel,
    dataLabel,
    seriesLabel
};

enum class ChartLegendPosition : LONG { right, left, bottom, custom };
enum class PieLegendLayout : LONG { percentage, amount, both, none };
enum class SliceDetachment : LONG { none, smallest, largest };
enum class ChartColourMode : LONG { colour, blackAndWhite };
enum class ChartGridlines : LONG { none, minor, major, both };
// `mixed` is only read from a graph whose labels differ. Applying it changes nothing.
enum class ChartDataPoint : LONG { none, label, value, mixed };
enum class ChartMarkerShape : LONG {
    plain = 0,
    square = 1,
    circle = 4,
    diamond = 5,
    triangle = 8,
    mixed = 9
};

enum class ChartNumberFormat : LONG {
    noDecimal,
    oneDecimal,
    twoDecimals,
    currencyNoDecimal,
    currencyTwoDecimals,
    percentNoDecimal,
    percentOneDecimal,
    percentTwoDecimals,
    custom,  // the graph's own format
    thousands,
    millions,
    currencyThousands,
    currencyMillions,
};

struct ChartTitleText {
    CString text;
    // Whether the text is generated from the chart's fields.
    bool isByDefault = true;
};

struct ChartAxisSettings {
    ChartGridlines gridlines = ChartGridlines::none;
    // If set, `minimum`, `maximum` and `numberFormat` are ignored.
    bool autoRange = true;
    double minimum = 0;
    double maximum = 0;
    ChartNumberFormat numberFormat = ChartNumberFormat::noDecimal;
    bool autoScale = false;
    LONG divisionMethod = 0;  // 1 to use `divisionNumber`
    LONG divisionNumber = 1;

    friend bool operator==(const ChartAxisSettings&, const ChartAxisSettings&) = default;
};

// Settings for charts of any type.
class ChartCommonSettings {
public:
    ChartCommonSettings();

    LOGFONTW& font(ChartFont which) noexcept { return fonts_[static_cast<std::size_t>(which)]; }
    const LOGFONTW& font(ChartFont which) const noexcept { return fonts_[static_cast<std::size_t>(which)]; }

    // The bar size and the marker size, each as a step from 0 to 4 for hosts and as a measure for the chart
    // engine. Setting one form updates the other.
    LONG barSize() const noexcept { return barSize_; }
    short barWidth() const noexcept { return barWidth_; }
    void setBarSize(LONG step) noexcept;
    void setBarWidth(short percent) noexcept;
    LONG markerSize() const noexcept { return markerSize_; }
    short markerSizeEngine() const noexcept { return markerSizeEngine_; }
    void setMarkerSize(LONG step) noexcept;
    void setMarkerSizeEngine(short size) noexcept;

    bool isVertical = true;
    // The room around a pie: 64 for the smallest pie, 0 for the largest.
    short pieSize = 16;
    SliceDetachment sliceDetachment = SliceDetachment::none;
    ChartMarkerShape markerShape = ChartMarkerShape::square;
    ChartGridlines groupGridlines = ChartGridlines::none;
    ChartAxisSettings dataAxis;
    ChartAxisSettings data2Axis;
    ChartAxisSettings seriesAxis;

    friend bool operator==(const ChartCommonSettings&, const ChartCommonSettings&) = default;

private:
    std::array<LOGFONTW, 10> fonts_;
    LONG barSize_ = 3;
    short barWidth_ = 81;
    LONG markerSize_ = 2;
    short markerSizeEngine_ = 750;
};

// Settings that are copied from one chart to another only if both have the same type.
struct ChartTypeSettings {
    bool showsLegend = true;
    ChartLegendPosition legendPosition = ChartLegendPosition::right;
    PieLegendLayout legendLayout = PieLegendLayout::percentage;
    ChartColourMode graphColor = ChartColourMode::colour;
    ChartDataPoint dataPoint = ChartDataPoint::none;
    ChartNumberFormat dataValueNumberFormat = ChartNumberFormat::noDecimal;
    LONG viewingAngle = 1;  // the number, from 1 to 16, of a preset view

    friend bool operator==(const ChartTypeSettings&, const ChartTypeSettings&) = default;
};

}  // namespace varnock
