// The definition of a chart: what it shows, and its style.
#pragma once

#include "charts/model/chart_style.h"
#include "model/analysis/analysis_definition.h"

namespace varnock {

class ArchiveFields;

class RDChartDefinition : public RDAnalysisObjectDefinition {
    VARNOCK_RUNTIME_CLASS(RDChartDefinition)

    static constexpr WORD firstTag = 296;

    // Creates an empty definition for loading from an archive.
    RDChartDefinition() = default;
    // If `style` is null, creates one without a chart type.
    explicit RDChartDefinition(RDReportDefinition& report,
                               std::unique_ptr<RDValueGridDefinitionBase> values = nullptr,
                               CountedPtr<RDChartStyle> style = nullptr);

    bool isChartDefinition() const override { return true; }
    // Returns the style, updated to what the chart shows now.
    RDChartStyle& style() const;
    void setStyle(RDChartStyle& style) { style_ = &style; }
    // Removes highlighting rules that don't fit the new values.
    void setValueGridDefinition(std::unique_ptr<RDValueGridDefinitionBase> values) override;
    RDChartStyle::HighlightingItems getHighlightingItems() const override;
    void collectFields(FieldCollector& collector) const override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;
    // Loads a chart of the report's groups. Charts of other values have their own classes in archives.
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber finishReading() override;
    // Sets `summariesAsCategories`, which older files don't store, for a single pie whose slices are
    // summaries.
    void fixSinglePieLayout();

protected:
    // What archives contain about the values of all kinds of charts.
    struct ArchivedValues {
        bool hasSecondCondition = false;
        ValueGridLayout layout = ValueGridLayout::columns;
        RDFieldDefinition* summary = nullptr;
    };
    // Reads what only this kind of chart has, and creates the definition of its values.
    virtual std::unique_ptr<RDValueGridDefinitionBase> loadArchivedValues(ArchiveFields& fields,
                                                                          const ArchivedValues& common);

private:
    CountedPtr<RDChartStyle> style_{new RDChartStyle};
};

}  // namespace varnock
