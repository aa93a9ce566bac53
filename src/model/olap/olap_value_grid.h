// The values of a chart or map that shows one or two dimensions of an OLAP grid.
#pragma once

#include <array>

#include "model/analysis/value_grid_definition.h"
#include "model/olap/olap_grid_object.h"

namespace varnock {

// What a chart takes from its grid.
struct OlapChartSettings {
    // A dimension and the one level of it that is shown; 0 for all that the grid shows.
    struct Axis {
        CString dimension;
        LONG level = 0;

        friend bool operator==(const Axis&, const Axis&) = default;
    };
    // With this mode, older files show all levels.
    static constexpr LONG allLevels = 1;

    ValueGridLayout layout = ValueGridLayout::columns;
    LONG levelMode = 0;
    // The groups have series.
    bool subdivide = false;
    // The groups, then the series. Two levels of the same dimension show children by their parents.
    std::array<Axis, 2> axes{};
    // For dimensions on the grid's axes that the chart doesn't show.
    QualifyDimConditions conditions{};
    // Kept for other readers of the report.
    std::vector<CString> conditionNames{};

    // As a list of levels and a list of names.
    void axisFields(RecordFields& record);
    // Whether both settings give the same values.
    bool showsTheSame(const OlapChartSettings& other) const;
};

class RDOlapValueGridDefinition final : public RDValueGridDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDOlapValueGridDefinition)

    static constexpr WORD firstTag = 292;

    explicit RDOlapValueGridDefinition(RDReportDefinition& report, RDOlapGridObject* grid = nullptr,
                                       OlapChartSettings settings = {});

    ValueGridKind getKind() const override { return ValueGridKind::olap; }
    bool isSingleSeries() const override { return !settings.subdivide; }
    WORD getConditionCount() const override { return settings.subdivide ? 2 : 1; }
    ValueGridLayout getLayout() const override { return settings.layout; }
    void collectFields(FieldCollector& collector) const override;

    // None once it has been deleted.
    RDOlapGridObject* gridObject() const noexcept { return grid_; }
    void setGridObject(RDOlapGridObject* grid);
    // With the levels that the grid shows; none when it doesn't show the dimension.
    std::optional<OlapAxisDimension> findAxisDimension(std::size_t axis) const;
    bool showsOneDimensionTwice() const;

    // Makes the chart's view of the grid's: with its groups on the columns and its series on the rows.
    ErrorNumber arrangeView(OlapView& view) const;
    // In conditions, the paths of older files become the cube's names.
    ErrorNumber resolveConditionMembers(const OlapConnection& cube);

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber finishReading() override;

    OlapChartSettings settings;

private:
    void fields(RecordFields& record) override;
    void chooseAxesByLayout();
    void followGrid();

    RDOlapGridObject* grid_ = nullptr;
    // Of a record that was read, until the report has its grids.
    std::optional<BYTE> storedGridId_;
};

}  // namespace varnock
