// A chart in a section of a report.
#pragma once

#include "charts/model/chart_data_provider.h"
#include "charts/model/chart_definition.h"
#include "model/analysis/analysis_object.h"

namespace varnock {

// As a provider of data it has made-up values, by which its graph is laid out before there are records.
class RDChartObject final : public RDAnalysisObject, public IChartDataProvider {
    VARNOCK_RUNTIME_CLASS(RDChartObject)

    // For reading.
    RDChartObject();
    // Named and known to the report, but not yet in the section.
    RDChartObject(RDSection& section, CountedPtr<RDChartDefinition> definition);
    // Gives the chart a new style of that type, whose graph is ready to draw.
    static std::unique_ptr<RDChartObject> create(RDSection& section,
                                                 std::unique_ptr<RDValueGridDefinitionBase> values,
                                                 ChartType type = {ChartFamily::bar, 0});
    ~RDChartObject() override;

    const ReportObjectKind& kind() const override;
    bool isChart() const override { return true; }
    bool usesXYData() const override;
    bool showsDates() const override;
    CString getToolTipText() const override;
    bool getNaturalSize(SIZE& size) const override;

    // None for a chart that was stored without one.
    RDChartDefinition* chartDefinition() const noexcept {
        return static_cast<RDChartDefinition*>(definition());
    }

    RDChartStyle* getStyle() override;
    DSGridValueBase* getValueGrid() override;
    CString getSubtitle() override;
    SIZE getObjectSize() override { return getSize(); }
    ChartDataRange getRange() override;
    bool setRange(const ChartDataRange&) override { return false; }
    bool isSplitStyle() override;
    bool checkCell(ChartCell&) override { return false; }

    // Takes its graph out of the file.
    void releaseResources() override;
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber finishReading() override;
    ErrorNumber settle() override;

private:
    void placeInPageArea();
    void buildSampleGrid(WORD rows);

    std::unique_ptr<DSGridValueBase> sample_;
};

// None for other objects.
inline RDChartObject* asChart(RDReportObject* object) {
    return objectCast<RDChartObject>(object);
}

}  // namespace varnock
