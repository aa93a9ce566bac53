// The members of a chart for its looks: its type, titles, axes and legend.
#pragma once

#include <cmath>

#include "automation/charts/chart_changes.h"
#include "automation/charts/chart_enumerations_interfaces.h"
#include "automation/frame/explained_refusal.h"

namespace varnock {

namespace chart_style {

// Refuses changes while a job runs, with E_ACCESSDENIED, and values that no chart can have, with
// E_INVALIDARG.
template <class Given>
void admit(const RDChartObject& chart, Given given) {
    // The upper limit for whole numbers: 0 and 101 are both refused.
    constexpr LONG maxDivisions = 100;
    // The returned style isn't needed here. The call comes first so that a running job is reported
    // before any fault in the value.
    styleToChange(chart);
    // An enumeration that comes from a host can hold any number, so its type alone proves nothing
    // about its value.
    if constexpr (std::is_enum_v<Given>) requireMember(given);
    // Besides infinities this keeps out NaN, which is unequal even to itself: put() would take
    // each repeated NaN for a change.
    if constexpr (std::is_same_v<Given, double>) require(std::isfinite(given));
    // Limits whole numbers to the range for axis divisions, because no other setting is a whole number.
    if constexpr (std::is_same_v<Given, LONG>) requireBetween(given, 1, maxDivisions);
}

// Stores the value and updates the chart, unless the style has the value already.
template <class Value, class Given>
void put(RDChartObject& chart, Value& stored, Given given) {
    // Must come before the exchange below, which overwrites the stored value at once and has no
    // way back.
    admit(chart, given);
    // The comparison uses the type of the field. If that is narrower than the argument, a number
    // that rounds to the stored one counts as no change.
    const auto value = static_cast<Value>(given);
    if (std::exchange(stored, value) != value) showNewStyle(chart);
}

// A setting that is one field of the style. Called with the chart alone it reads the field, and
// with a value it goes through put(). Settings is deduced from the member pointer, because the
// fields belong to different bases of the style, such as ChartCommonSettings and
// ChartTypeSettings.
template <class Settings, class Value>
struct Setting {
    Value operator()(RDChartObject& chart) const { return styleOf(chart).*member; }
    // The value keeps the type that the caller gives it, because admit() chooses its checks by
    // that type and not by the type of the field.
    void operator()(RDChartObject& chart, auto given) const { put(chart, styleOf(chart).*member, given); }

    Value Settings::*member;
};

// Like Setting, but in two steps: the first pointer picks the axis in the style and the second
// picks the field in that axis. MinDataAxisValue, for example, reads dataAxis and then its
// minimum. One description of the fields thus serves all three axes.
template <class Value>
struct AxisSetting {
    Value operator()(RDChartObject& chart) const { return styleOf(chart).*axis.*member; }
    void operator()(RDChartObject& chart, auto given) const {
        put(chart, styleOf(chart).*axis.*member, given);
    }

    ChartAxisSettings ChartCommonSettings::*axis;
    Value ChartAxisSettings::*member;
};

// Reads and writes the text of one title. The getter returns a reference into the style, so the
// text must be copied if it is needed after the title changes.
struct TitleText {
    const CString& operator()(RDChartObject& chart) const { return styleOf(chart).title(which).text; }
    // Keeps the host's text: the title is no longer made from the chart's fields.
    void operator()(RDChartObject& chart, TextView text) const;

    ChartTitle which;
};

// Works on the same title record as TitleText, whose setter clears this flag when it stores a new
// text.
struct TitleByDefault {
    bool operator()(RDChartObject& chart) const { return styleOf(chart).title(which).isByDefault; }
    void operator()(RDChartObject& chart, bool on) const;

    ChartTitle which;
};

using Axis = ChartAxisSettings;
// Short names for the first pointer of AxisSetting, used by the rows below.
inline constexpr auto data = &ChartCommonSettings::dataAxis;
inline constexpr auto data2 = &ChartCommonSettings::data2Axis;
inline constexpr auto series = &ChartCommonSettings::seriesAxis;

// Rows and functions are called alike: with the chart to read, and with the chart and a value to
// change. Rows suffice where a setting needs only the common steps; functions do the translation,
// the further checks or the calls to the graph that others need.
struct Members {
    static LONG GraphType(RDChartObject& chart);
    static void GraphType(RDChartObject& chart, host::QVGraphType type);

    // --- Titles. The titles of axes have several names.
    static constexpr TitleText Title{ChartTitle::title};
    static constexpr TitleText SubTitle{ChartTitle::subtitle};
    static constexpr TitleText FootNote{ChartTitle::footnote};
    // An alias is a copy of the row with the same ChartTitle, so a text set under one name is read
    // under the other.
    static constexpr TitleText GroupsTitle{ChartTitle::groups}, XAxisTitle = GroupsTitle;
    static constexpr TitleText DataTitle{ChartTitle::data}, YAxisTitle = DataTitle;
    static constexpr TitleText SeriesTitle{ChartTitle::series};
    // Four names lead to the series title. A chart therefore can't have separate texts for its
    // second data axis and its series axis, although the settings of those axes are separate
    // below.
    static constexpr TitleText Y2AxisTitle = SeriesTitle, ZAxisTitle = SeriesTitle, Data2Title = SeriesTitle;

    static constexpr TitleByDefault IsTitleByDefault{ChartTitle::title};
    static constexpr TitleByDefault IsSubTitleByDefault{ChartTitle::subtitle};
    static constexpr TitleByDefault IsFootnoteByDefault{ChartTitle::footnote};
    static constexpr TitleByDefault IsGroupsTitleByDefault{ChartTitle::groups};
    static constexpr TitleByDefault IsXAxisTitleByDefault = IsGroupsTitleByDefault;
    static constexpr TitleByDefault IsDataTitleByDefault{ChartTitle::data};
    static constexpr TitleByDefault IsYAxisTitleByDefault = IsDataTitleByDefault;
    // The flag for Y2AxisTitle is reached through these names too, because that title is the
    // series title.
    static constexpr TitleByDefault IsSeriesTitleByDefault{ChartTitle::series};
    static constexpr TitleByDefault IsZAxisTitleByDefault = IsSeriesTitleByDefault;
    static constexpr TitleByDefault IsData2TitleByDefault = IsSeriesTitleByDefault;

    // --- Axes
    static constexpr AxisSetting MinDataAxisValue{data, &Axis::minimum};
    static constexpr AxisSetting MaxDataAxisValue{data, &Axis::maximum};
    static constexpr AxisSetting AutoRangeDataAxis{data, &Axis::autoRange};
    static constexpr AxisSetting EnableAutoScaleDataAxis{data, &Axis::autoScale};
    static constexpr AxisSetting DataAxisDivisionMethod{data, &Axis::divisionMethod};
    // Whole numbers given here must lie within the limits in admit(), and the same goes for the
    // other two axes.
    static constexpr AxisSetting DataAxisDivisionNumber{data, &Axis::divisionNumber};
    static constexpr AxisSetting DataAxisNumberFormat{data, &Axis::numberFormat};
    static constexpr AxisSetting DataAxisGridline{data, &Axis::gridlines};

    // These rows change data2Axis only. Values set here don't show up in the rows of the series
    // axis.
    static constexpr AxisSetting MinData2AxisValue{data2, &Axis::minimum};
    static constexpr AxisSetting MaxData2AxisValue{data2, &Axis::maximum};
    static constexpr AxisSetting AutoRangeData2Axis{data2, &Axis::autoRange};
    static constexpr AxisSetting EnableAutoScaleData2Axis{data2, &Axis::autoScale};
    static constexpr AxisSetting Data2AxisDivisionMethod{data2, &Axis::divisionMethod};
    static constexpr AxisSetting Data2AxisDivisionNumber{data2, &Axis::divisionNumber};
    static constexpr AxisSetting Data2AxisNumberFormat{data2, &Axis::numberFormat};
    static constexpr AxisSetting Data2AxisGridline{data2, &Axis::gridlines};

    static constexpr AxisSetting MinSeriesAxisValue{series, &Axis::minimum};
    static constexpr AxisSetting MaxSeriesAxisValue{series, &Axis::maximum};
    static constexpr AxisSetting AutoRangeSeriesAxis{series, &Axis::autoRange};
    static constexpr AxisSetting EnableAutoScaleSeriesAxis{series, &Axis::autoScale};
    static constexpr AxisSetting SeriesAxisDivisionMethod{series, &Axis::divisionMethod};
    static constexpr AxisSetting SeriesAxisDivisionNumber{series, &Axis::divisionNumber};
    static constexpr AxisSetting SeriesAxisNumberFormat{series, &Axis::numberFormat};
    static constexpr AxisSetting SeriesAxisGridline{series, &Axis::gridlines};

    // The group axis has no ChartAxisSettings here: its gridlines are a field of the common
    // settings, so a plain Setting is enough.
    static constexpr Setting GroupAxisGridline{&ChartCommonSettings::groupGridlines};

    // --- The legend
    static constexpr Setting EnableShowLegend{&ChartTypeSettings::showsLegend};
    static constexpr Setting LegendLayout{&ChartTypeSettings::legendLayout};
    static LONG LegendPosition(RDChartObject& chart);
    // Can't use put(), because the limits for whole numbers there would refuse 0, which older
    // hosts send for the right.
    static void LegendPosition(RDChartObject& chart, LONG position);

    // --- Bars, slices and markers
    static constexpr Setting DataPoint{&ChartTypeSettings::dataPoint};
    static constexpr Setting GraphDirection{&ChartCommonSettings::isVertical};
    static constexpr Setting PieSize{&ChartCommonSettings::pieSize};
    static constexpr Setting SliceDetachment{&ChartCommonSettings::sliceDetachment};
    static constexpr Setting ViewingAngle{&ChartTypeSettings::viewingAngle};

    static auto DataValueNumberFormat(RDChartObject& chart) { return styleOf(chart).dataValueNumberFormat; }
    static void DataValueNumberFormat(RDChartObject& chart, host::QVNumberFormat format);
    static LONG BarSize(RDChartObject& chart) { return styleOf(chart).barSize(); }
    static void BarSize(RDChartObject& chart, host::QVBarSize size);
    static LONG MarkerSize(RDChartObject& chart) { return styleOf(chart).markerSize(); }
    static void MarkerSize(RDChartObject& chart, host::QVMarkerSize size);
    // The setter casts the host's number without translating it, so hosts read back the number
    // they gave. GraphColor works the same way.
    static ChartMarkerShape MarkerShape(RDChartObject& chart) { return styleOf(chart).markerShape; }
    static void MarkerShape(RDChartObject& chart, host::QVMarkerShape shape);
    static ChartColourMode GraphColor(RDChartObject& chart) { return styleOf(chart).graphColor; }
    static void GraphColor(RDChartObject& chart, host::QVGraphColor colours);
};

}  // namespace chart_style

using ChartStyleMembers = chart_style::Members;

}  // namespace varnock
