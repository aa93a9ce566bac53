#include "charts/model/chart_style.h"

#include <algorithm>

#include "charts/adapter/chart_interface.h"
#include "fields/definitions/summary_field.h"
#include "fields/highlighting/highlighting_rules.h"
#include "model/analysis/detail_value_grid.h"
#include "model/report/report_definition.h"

namespace varnock {
namespace {

bool chartCanHighlight(const RDStandardValueGridDefinition& values, const RDFieldDefinition* field) {
    if (!field) return false;
    const RDFieldDefinition* series = values.getConditionField(values.getConditionCount() == 1 ? 0 : 1);
    const RDFieldDefinition* value = values.getSummaryFieldCount() == 1 ? values.getSummaryField(0) : nullptr;
    const auto* total = dynamic_cast<const RDSummaryFieldDefinitionBase*>(value);
    const bool isSummarized = total && total->getSummarizedField() == field;
    if (!series)
        return isSummarized || field->getKind() == FieldKind::database ||
               field->getKind() == FieldKind::runningTotal;
    if (field == series) return true;

    const auto* shown = dynamic_cast<const RDSummaryFieldDefinition*>(value);
    const auto* tested = dynamic_cast<const RDSummaryFieldDefinition*>(field);
    if (shown && tested && tested->isSameSummary(*shown)) return true;
    const auto* details = dynamic_cast<const RDDetailValueGridDefinition*>(&values);
    return details && !details->summarizesValues(0) && isSummarized;
}

}  // namespace

VARNOCK_CLASS_RECORD(RDChartStyle, CZObject)

RDChartStyle::RDChartStyle() = default;
RDChartStyle::~RDChartStyle() = default;

RDChartStyle::RDChartStyle(RDReportDefinition& report) : report_(&report) {
    if (document()) createGraphHolder(getChartInterface(*document()));
}

RDReportDocument* RDChartStyle::document() const noexcept {
    return report_ ? report_->document() : nullptr;
}

const CString* RDChartStyle::findLabelText(const CString& label) const {
    const auto found = labelTexts.find(label);
    return found == labelTexts.end() ? nullptr : &found->second;
}

void RDChartStyle::copySettingsFrom(const RDChartStyle& source) {
    for (std::size_t i = 0; i < titles_.size(); ++i) {
        if (titles_[i].text.empty() && !titles_[i].isByDefault) titles_[i].text = source.titles_[i].text;
    }
    ChartCommonSettings::operator=(source);
    if (type == source.type) {
        ChartTypeSettings::operator=(source);
        setHighlightingItems(source.highlightingItems_);
    }
    applyToGraph();
}

// --- The graph

void RDChartStyle::createGraphHolder(DSChartInterface& adapter) {
    graph_ = adapter.allocateGraph();
    adapter_ = &adapter;
}

DSChartInterface* RDChartStyle::adapterOnOwnGraph() {
    if (!adapter_ || !graph_->handle()) return nullptr;
    adapter_->setGraph(*graph_);
    return adapter_.get();
}

void RDChartStyle::applyToGraph() {
    if (DSChartInterface* adapter = adapterOnOwnGraph()) adapter->applyStyle(*this);
}

void RDChartStyle::applyTemplate() {
    DSChartInterface* adapter = adapterOnOwnGraph();
    if (!adapter || type.family == ChartFamily::keptByGraph) return;
    adapter->applyTemplate(type, graphColor);
    if (!highlightingItems_.empty()) adapter->readSeriesColours(*this);
}

void RDChartStyle::rebuildGraph(const RDValueGridDefinitionBase& values) {
    DSChartInterface* adapter = adapterOnOwnGraph();
    if (!adapter) return;
    // Changes the type to a bar chart if it was stored only in a graph that is missing.
    if (type.family == ChartFamily::keptByGraph) type = {ChartFamily::bar, 0};
    adapter->applyTemplate(type, graphColor);
    if (!highlightingItems_.empty() && seriesColours.empty()) adapter->readSeriesColours(*this);
    adapter->setDataOrientation(values.isSingleSeries());
    adapter->applyStyle(*this);
    adapter->setMarkerSize(markerSizeEngine());
    adapter->setMarkerShape(markerShape);
}

void RDChartStyle::prepareGraph(IChartDataProvider& chart) {
    const DWORD flags = std::exchange(prepareFlags_, 0);
    if (DSChartInterface* adapter = adapterOnOwnGraph())
        adapter->prepareChart(chart, chart.getObjectSize(), flags);
}

// --- Rules that colour points

void RDChartStyle::setHighlightingItems(HighlightingItems items) {
    // Reads the graph's colours first, because points that no rule matches keep them.
    if (!items.empty() && seriesColours.empty()) {
        if (DSChartInterface* adapter = adapterOnOwnGraph()) adapter->readSeriesColours(*this);
    }
    std::vector<std::unique_ptr<ChartHighlightingItem>> copies;
    copies.reserve(items.size());
    for (const auto& item : items)
        copies.emplace_back(static_cast<ChartHighlightingItem*>(item->clone().release()));
    highlightingItems_ = std::move(copies);
}

void RDChartStyle::fillHighlightingFields(const RDStandardValueGridDefinition& values) {
    for (const auto& item : highlightingItems_) {
        if (!item->getTestedField()) item->setField(values.getSummaryField(0));
    }
}

void RDChartStyle::checkHighlightingItems(const RDValueGridDefinitionBase& values) {
    const ValueGridKind kind = values.getKind();
    const auto* standard = dynamic_cast<const RDStandardValueGridDefinition*>(&values);
    const bool isOfDetails = standard && kind == ValueGridKind::detail && !standard->summariesAsCategories;
    if (isOfDetails) fillHighlightingFields(*standard);
    const bool keeps = (isOfDetails || (standard && kind == ValueGridKind::group)) &&
                       std::ranges::all_of(highlightingItems_, [&](const auto& item) {
                           return chartCanHighlight(*standard, item->getTestedField());
                       });
    if (!keeps) highlightingItems_.clear();
}

}  // namespace varnock
