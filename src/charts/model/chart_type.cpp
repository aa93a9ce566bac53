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

SeriesLayoutProposal ChartType::checkSeriesLayout(LONG conditions, LONG summaries,
                                                  ChartLayoutMode mode) const {
    if (!hasFamily()) return {true, conditions, summaries};
    if (mode == ChartLayoutMode::forEachRecord) conditions = 1;
    SeriesLayoutProposal proposal{true, conditions, summaries};
    if (conditions >= 2 && summaries >= 2) proposal = {false, conditions, 1};

    const bool isOneSeries = conditions == 1 && summaries == 1;
    const auto needValuesOfPoint = [&](LONG count) {
        if (conditions > 1 || summaries != count) proposal = {false, 1, count};
    };
    using enum ChartFamily;
    switch (family) {
        case bar:
        case line:
        case area:
        case radar:
        case numericAxis:
        case gauge:
            proposal.hasSeries = true;
            break;
        case pie:
        case doughnut:
            if (hasSeveralPies()) {
                if (conditions == 0 || isOneSeries) proposal = {false, 2, 1, true};
            } else if (subtype != chart_subtype::other && conditions > 0) {
                if (conditions > 1 || summaries > 1) proposal = {false, 1, 1};
            }
            break;
        case riser3D:
        case surface3D:
            if (isOneSeries) proposal = {false, 2, 1, true};
            break;
        case scatter:
            needValuesOfPoint(2);
            break;
        case bubble:
            needValuesOfPoint(3);
            break;
        case stock:
            if (subtype == chart_subtype::highLow) needValuesOfPoint(2);
            if (subtype == chart_subtype::highLowOpenClose) needValuesOfPoint(4);
            break;
        case gantt:
            proposal = {mode == ChartLayoutMode::forEachRecord && summaries == 2, 0, 2};
            break;
        default:
            break;
    }
    return proposal;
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
