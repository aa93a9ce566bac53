// What a chart shows, and how it looks.
#pragma once

#include "charts/model/chart_style.h"
#include "model/analysis/analysis_definition.h"

namespace varnock {

class ArchiveFields;

class RDChartDefinition : public RDAnalysisObjectDefinition {
    VARNOCK_RUNTIME_CLASS(RDChartDefinition)

    static constexpr WORD firstTag = 296;

    // For the reader of archives.
    RDChartDefinition() = default;
    // Without a style it gets an untyped one.
    explicit RDChartDefinition(RDReportDefinition& report,
                               std::unique_ptr<RDValueGridDefinitionBase> values = nullptr,
                               CountedPtr<RDChartStyle> style = nullptr);

    bool isChartDefinition() const override { return true; }
    // In line with what the chart shows now.
    RDChartStyle& style() const;
    void setStyle(RDChartStyle& style) { style_ = &style; }
    // Highlighting that doesn't fit the new values goes.
    void setValueGridDefinition(std::unique_ptr<RDValueGridDefinitionBase> values) override;
    RDChartStyle::HighlightingItems getHighlightingItems() const override;
    void collectFields(FieldCollector& collector) const override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;
    // For a chart of the report's groups; charts of other values have classes of their own in archives.
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber finishReading() override;
    // Older files can't say that the slices of a single pie are its summaries.
    void fixSinglePieLayout();

protected:
    // What the archives of all kinds say about the values.
    struct ArchivedValues {
        bool hasSecondCondition = false;
        ValueGridLayout layout = ValueGridLayout::columns;
        RDFieldDefinition* summary = nullptr;
    };
    // Reads what the kind adds, and makes its values.
    virtual std::unique_ptr<RDValueGridDefinitionBase> loadArchivedValues(ArchiveFields& fields,
                                                                          const ArchivedValues& common);

private:
    CountedPtr<RDChartStyle> style_{new RDChartStyle};
};

}  // namespace varnock
