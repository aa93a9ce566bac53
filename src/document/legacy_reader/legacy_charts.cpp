// Reads charts in reports of version 4 and earlier. They show a summary of the report's groups, or the
// cross-tab.
#include <cmath>

#include "charts/model/chart_object.h"
#include "document/legacy_reader/legacy_report_reader.h"
#include "model/analysis/cross_tab_value_grid.h"
#include "model/analysis/group_value_grid.h"

namespace varnock::legacy {

namespace {

constexpr std::size_t chartRecordSize = 28;
constexpr WORD noChartSeries = 0xFFFF;

// Reads the titles. The axis titles of flat charts come last in the file, and overwrite those of charts in
// three dimensions.
void takeChartTitles(const Record& texts, RDChartStyle& style) {
    using enum ChartTitle;
    std::size_t offset = 0;
    for (const ChartTitle which : {title, subtitle, footnote, series, groups, groups, data, series})
        style.title(which) = {texts.nextText(offset), false};
}

void takeChartLimits(const Record& body, RDChartStyle& style) {
    constexpr double nearlyZero = 1e-14;
    for (const auto& [offset, limit] :
         {std::pair{12u, &style.dataAxis.minimum}, {20u, &style.dataAxis.maximum}}) {
        const double stored = body.real(offset);
        if (std::isfinite(stored) && std::abs(stored) > nearlyZero) *limit = stored;
    }
    style.dataAxis.autoScale = style.data2Axis.autoScale = style.seriesAxis.autoScale = true;
}

}  // namespace

std::unique_ptr<RDGraphicObject> LegacyReportReader::readChart(const Record& body, RDSection& section) {
    require(body.size() >= chartRecordSize);
    Referent shown;
    leaveOutDamaged(guarded([&] { shown = readFieldReference(); }));
    // Skips the settings of a chart engine that no longer exists. The type and the texts determine the look.
    records_.read(RecordTag::chartEngineData);
    const Record texts = records_.read(RecordTag::chartTexts);
    ChartType type;
    orThrow(mapLegacyChartType(body.word(8), type));

    const bool hasSeries = body.word(6) != noChartSeries;
    auto values = std::make_unique<RDGroupValueGridDefinition>(report());
    values->setPendingGroupCount(hasSeries ? 2 : 1);
    if (shown.field) values->addSummaryField(shown.field.get());
    CountedPtr<RDChartDefinition> definition(
        new RDChartDefinition(report(), std::move(values), new RDChartStyle(report())));
    RDChartStyle& style = definition->style();
    style.type = type;
    takeChartTitles(texts, style);
    takeChartLimits(body, style);

    auto chart = std::make_unique<RDChartObject>(section, std::move(definition));
    const bool hasLayout = !crossTabSection_ || body.size() == chartRecordSize;
    charts_.push_back({chart.get(),
                       hasLayout ? body.word(10) : static_cast<WORD>(ValueGridLayout::columnsByRows),
                       hasSeries});
    return chart;
}

void LegacyReportReader::bindChartsTo(RDCrossTabObject& crossTab) {
    for (const Chart& chart : charts_) {
        chart.object->definition()->setValueGridDefinition(std::make_unique<RDCrossTabValueGridDefinition>(
            report(), &crossTab, 0, upTo(ValueGridLayout::none, chart.layout), chart.hasSeries));
        chart.object->getValueGridDefinition()->attachAreaPair(chart.object->sourceAreaPair());
    }
}

void LegacyReportReader::finishCharts() {
    for (const Chart& chart : charts_) {
        orThrow(chart.object->finishReading());
        if (const RDValueGridDefinitionBase* values = chart.object->getValueGridDefinition())
            chart.object->getStyle()->rebuildGraph(*values);
    }
}

}  // namespace varnock::legacy
