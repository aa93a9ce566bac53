/*
 * Ties a chart's values to its style, and reads and writes the two together. The base class holds
 * the values and `style_` the look; style() makes the look follow the values at each access, while
 * loading works on `style_` directly. After load, finishReading must run, because only then are
 * the pie layout and the style adjusted to the complete values.
 */
#include "charts/model/chart_definition.h"

#include "fields/definitions/field_collector.h"
#include "fields/highlighting/highlighting_rules.h"
#include "foundation/records/record_fields.h"
#include "model/analysis/detail_value_grid.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDChartDefinition, RDAnalysisObjectDefinition)

namespace {

constexpr WORD chartObjectEndTag = 181;
constexpr RecordKind chartDefinitionStart{
    .tag = RDChartDefinition::firstTag, .width = LengthWidth::four, .stopTag = chartObjectEndTag};
constexpr RecordKind chartDefinitionEnd{.tag = 297, .width = LengthWidth::none, .stopTag = chartObjectEndTag};

void noChartFields(RecordFields&) {}

}  // namespace

// A null style is replaced by a new one, because the other methods use `style_` without a test.
RDChartDefinition::RDChartDefinition(RDReportDefinition& report,
                                     std::unique_ptr<RDValueGridDefinitionBase> values,
                                     CountedPtr<RDChartStyle> style)
    : RDAnalysisObjectDefinition(report, std::move(values)),
      style_(style ? std::move(style) : CountedPtr<RDChartStyle>(new RDChartStyle(report))) {}

// The base class takes the values first, so that the rules are checked against the new ones. With
// null there is nothing to check against, and the rules stay.
void RDChartDefinition::setValueGridDefinition(std::unique_ptr<RDValueGridDefinitionBase> values) {
    RDAnalysisObjectDefinition::setValueGridDefinition(std::move(values));
    if (getValueGridDefinition()) style_->checkHighlightingItems(*getValueGridDefinition());
}

RDChartStyle& RDChartDefinition::style() const {
    if (const RDValueGridDefinitionBase* values = getValueGridDefinition()) style_->follow(*values);
    return *style_;
}

RDChartStyle::HighlightingItems RDChartDefinition::getHighlightingItems() const {
    return style_->highlightingItems();
}

// Includes the fields that highlighting rules test, because the chart's values don't always contain them.
void RDChartDefinition::collectFields(FieldCollector& collector) const {
    RDAnalysisObjectDefinition::collectFields(collector);
    for (const auto& rule : getHighlightingItems()) {
        // A rule may have no tested field.
        if (RDFieldDefinition* field = rule->getTestedField()) field->collectFields(collector);
    }
}

// --- Records

ErrorNumber RDChartDefinition::save(TslvStream& stream) const {
    if (ErrorNumber error = saveRecord(stream, chartDefinitionStart, &noChartFields)) return error;
    if (ErrorNumber error = RDAnalysisObjectDefinition::save(stream)) return error;
    // Goes through style(), so that the saved style matches the current values.
    if (ErrorNumber error = style().save(stream)) return error;
    return saveRecord(stream, chartDefinitionEnd, &noChartFields);
}

ErrorNumber RDChartDefinition::load(TslvStream& stream) {
    if (ErrorNumber error = loadRecord(stream, chartDefinitionStart, &noChartFields)) return error;
    if (ErrorNumber error = RDAnalysisObjectDefinition::load(stream)) return error;
    // Uses `style_` rather than style(), which would make it follow values that haven't finished
    // reading.
    if (ErrorNumber error = style_->load(stream)) return error;
    return loadRecord(stream, chartDefinitionEnd, &noChartFields);
}

ErrorNumber RDChartDefinition::finishReading() {
    if (ErrorNumber error = RDAnalysisObjectDefinition::finishReading()) return error;
    // Must come before finishLoading, which is given the same values and should see the corrected
    // layout.
    fixSinglePieLayout();
    style_->finishLoading(getValueGridDefinition());
    return errors::none;
}

void RDChartDefinition::fixSinglePieLayout() {
    auto* details = objectCast<RDDetailValueGridDefinition>(getValueGridDefinition());
    if (!details || !details->isOptionMissing() || !style_->type.isSinglePie() ||
        details->getConditionCount() != 1 || details->getSummaryFieldCount() < 2)
        return;
    // One field that summarizes values is enough. With two fields of which only the second does,
    // the loop sets the flag at index 1, removes the group options and ends.
    for (WORD index = 0; index < details->getSummaryFieldCount(); ++index) {
        if (!details->summarizesValues(index)) continue;
        details->summariesAsCategories = true;
        return details->removeAllGroupOptions();
    }
}

}  // namespace varnock
