// A chart in a section of a report.
#pragma once

#include "charts/model/chart_data_provider.h"
#include "charts/model/chart_definition.h"
#include "model/analysis/analysis_object.h"

namespace varnock {

// Provides sample values to the chart adapter, which lays out the graph with them before there are records.
class RDChartObject final : public RDAnalysisObject, public IChartDataProvider {
    VARNOCK_RUNTIME_CLASS(RDChartObject)

    // Creates an empty object for loading.
    RDChartObject();
    // Gives the chart a name and registers it with the report, but doesn't add it to the section.
    RDChartObject(RDSection& section, CountedPtr<RDChartDefinition> definition);
    // Creates a chart of the given type, with a new style whose graph is ready to draw.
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

    // Returns null if the file contained no definition.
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

    // Deletes the stored graph from the report's file.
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

// Returns null for other objects.
inline RDChartObject* asChart(RDReportObject* object) {
    return objectCast<RDChartObject>(object);
}

}  // namespace varnock
