/*
 * Translates between the switches and settings that the chart engine keeps for an element and a
 * list of ChartAnalysisLine. Reading and writing share the table analysisSwitches, which links
 * kinds to attributes, and forEachAnalysisSetting(), which decides what settings a kind has, so a
 * change to either affects both directions.
 */
#include "charts/adapter/analysis_line.h"

#include <algorithm>

#include "charts/adapter/chart_interface.h"

namespace varnock {

namespace {

// Says how the engine marks one kind as switched on. The kinds 9 to 14 share an attribute and
// differ by its value, which is why an element can have only one of them.
struct AnalysisSwitch {
    LONG kind;
    chart::Attribute<short> attribute;
    // The attribute's value that selects this kind. If unset, any value except 0 does.
    std::optional<short> value = {};
};

// In the order in which `getAnalysisLines` returns them.
constexpr AnalysisSwitch analysisSwitches[] = {
    {0, chart::attribute::analysisKind0},           {1, chart::attribute::analysisKind1},
    {4, chart::attribute::analysisKind4},           {2, chart::attribute::analysisKind2},
    {3, chart::attribute::analysisKind3},           {5, chart::attribute::analysisKind5},
    {6, chart::attribute::analysisKind6},           {7, chart::attribute::analysisKind7},
    {8, chart::attribute::analysisKind8},           {9, chart::attribute::analysisKinds9To14, 32},
    {10, chart::attribute::analysisKinds9To14, 16}, {11, chart::attribute::analysisKinds9To14, 2},
    {12, chart::attribute::analysisKinds9To14, 1},  {13, chart::attribute::analysisKinds9To14, 8},
    {14, chart::attribute::analysisKinds9To14, 4},  {15, chart::attribute::analysisKind15}};

// Visits each setting that the line's kind has, with its attribute.
void forEachAnalysisSetting(auto& line, auto visit) {
    using namespace chart::attribute;
    // The kinds 5 to 15 have `c`, `d0` and `d1`, and 15 has `b` as well. `d2` belongs to every
    // kind.
    const bool isFitted = line.kind >= 5 && line.kind <= 15;
    visit(analysisD2, line.d2);
    if (line.kind == 3 || isFitted) visit(analysisC, line.c);
    if (line.kind == 4) {
        visit(analysisD3, line.d3);
        visit(analysisA, line.a);
    }
    if (isFitted) {
        visit(analysisD0, line.d0);
        visit(analysisD1, line.d1);
    }
    if (line.kind == 15) visit(analysisB, line.b);
}

}  // namespace

std::vector<ChartAnalysisLine> DSChartInterface::getAnalysisLines(chart::Element element) const {
    std::vector<ChartAnalysisLine> lines;
    for (const AnalysisSwitch& each : analysisSwitches) {
        const short state = graph_->get(each.attribute, element);
        // Tests first whether a value is set, not what it is. If the shared attribute is 16, kind
        // 9 is skipped because it needs 32, and kind 10 is added.
        if (each.value ? state != *each.value : state == 0) continue;
        // Settings that the kind lacks keep their defaults, so lines can be compared as a whole.
        forEachAnalysisSetting(lines.emplace_back(ChartAnalysisLine{.kind = each.kind}),
                               [&](auto attribute, auto& value) { value = graph_->get(attribute, element); });
    }
    return lines;
}

void DSChartInterface::setAnalysisLines(chart::Element element, const std::vector<ChartAnalysisLine>& lines) {
    // Clears all switches first, so that lines missing from the list disappear.
    for (const AnalysisSwitch& each : analysisSwitches) graph_->set(each.attribute, 0, element);
    for (const ChartAnalysisLine& line : lines) {
        const auto* found = std::ranges::find(analysisSwitches, line.kind, &AnalysisSwitch::kind);
        if (found != std::end(analysisSwitches))
            graph_->set(found->attribute, found->value.value_or(1), element);
        // The settings are stored for the element, not for each line. If two lines share a
        // setting, the later one decides, and both read it back.
        forEachAnalysisSetting(line,
                               [&](auto attribute, auto value) { graph_->set(attribute, value, element); });
    }
}

}  // namespace varnock
