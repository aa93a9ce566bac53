#include "charts/model/chart_type.h"

#include <utility>

namespace varnock {

bool ChartType::hasAxes() const noexcept {
    using enum ChartFamily;
    return isBarOrLine() || family == area || (family >= scatter && family <= numericAxis) || family == gantt;
}

bool ChartType::hasSeveralPies() const noexcept {
    using namespace chart_subtype;
    return isPieOrDoughnut() && (subtype == severalPies || subtype == proportionalPies ||
                                 subtype == severalDoughnuts || subtype == proportionalDoughnuts);
}

bool ChartType::suitsData(LONG conditions, LONG summaries) const {
    if (conditions >= 2 && summaries >= 2) return false;

    const bool isOneSeries = conditions == 1 && summaries == 1;
    const auto hasPointsOf = [&](LONG values) { return conditions <= 1 && summaries == values; };
    using enum ChartFamily;
    switch (family) {
        case pie:
        case doughnut:
            if (hasSeveralPies()) return conditions > 0 && !isOneSeries;
            return conditions == 0 || (conditions == 1 && summaries <= 1);
        case riser3D:
        case surface3D:
            return !isOneSeries;
        case scatter:
            return hasPointsOf(2);
        case bubble:
            return hasPointsOf(3);
        case stock:
            if (subtype == chart_subtype::highLow) return hasPointsOf(2);
            return subtype != chart_subtype::highLowOpenClose || hasPointsOf(4);
        default:
            return true;
    }
}

ErrorNumber mapLegacyChartType(LONG code, ChartType& type) {
    using enum ChartFamily;
    static constexpr std::pair<LONG, ChartType> legacyTypes[] = {
        {0, {bar, 0}},        {1, {bar, 0}},        {2, {bar, 1}},          {3, {bar, 2}},
        {4, {bar, 3}},        {5, {bar, 4}},        {6, {bar, 5}},          {40, {pie, 31}},
        {41, {doughnut, 40}}, {42, {pie, 32}},      {43, {pie, 33}},        {80, {line, 13}},
        {120, {area, 20}},    {160, {riser3D, 50}}, {161, {surface3D, 60}}, {500, {keptByGraph}},
        {1000, {untyped}}};
    for (const auto& [legacyCode, present] : legacyTypes) {
        if (legacyCode != code) continue;
        type = present;
        return errors::none;
    }
    return errors::notSupported;
}

}  // namespace varnock
