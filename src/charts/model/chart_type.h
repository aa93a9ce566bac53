// The kinds of charts, and the data that each of them needs.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/base/types.h"

namespace varnock {

// The major type. The numbers are stored.
enum class ChartFamily : LONG {
    bar = 0,
    line = 1,
    area = 2,
    pie = 3,
    doughnut = 4,
    riser3D = 5,
    surface3D = 6,
    scatter = 7,
    radar = 8,
    bubble = 9,
    stock = 10,
    numericAxis = 11,
    gauge = 12,
    gantt = 13,
    keptByGraph = 50,  // a type that only the graph knows
    untyped = 100,
};

// Subtypes that are treated specially. The subtypes of a family are numbered from ten times its number.
namespace chart_subtype {
inline constexpr LONG flatPie = 30;
inline constexpr LONG deepPie = 31;
inline constexpr LONG severalPies = 32;
inline constexpr LONG proportionalPies = 33;
inline constexpr LONG doughnut = 40;
inline constexpr LONG severalDoughnuts = 41;
inline constexpr LONG proportionalDoughnuts = 42;
inline constexpr LONG highLow = 100;
inline constexpr LONG highLowOpenClose = 101;
inline constexpr LONG other = 1000;
}  // namespace chart_subtype

struct ChartType {
    ChartFamily family = ChartFamily::untyped;
    LONG subtype = chart_subtype::other;

    bool hasAxes() const noexcept;
    bool is3D() const noexcept { return family == ChartFamily::riser3D || family == ChartFamily::surface3D; }
    bool isPieOrDoughnut() const noexcept {
        return family == ChartFamily::pie || family == ChartFamily::doughnut;
    }
    bool hasSeveralPies() const noexcept;
    bool isSinglePie() const noexcept { return isPieOrDoughnut() && !hasSeveralPies(); }
    bool isBarOrLine() const noexcept { return family == ChartFamily::bar || family == ChartFamily::line; }
    bool isUntypedBarOrLine() const noexcept { return isBarOrLine() && subtype == chart_subtype::other; }
    bool hasFamily() const noexcept {
        return family != ChartFamily::keptByGraph && family != ChartFamily::untyped;
    }

    // Whether hosts may choose this type for a chart with so many group fields (`conditions`) and summaries.
    // A chart with a point for each record counts as having one group field.
    bool suitsData(LONG conditions, LONG summaries) const;

    friend bool operator==(const ChartType&, const ChartType&) = default;
};

// Converts the type number of the oldest files. Fails with notSupported for an unknown number.
ErrorNumber mapLegacyChartType(LONG code, ChartType& type);

}  // namespace varnock
