// The values of a chart or map that shows one or two dimensions of an OLAP grid.
#pragma once

#include <array>

#include "model/analysis/value_grid_definition.h"
#include "model/olap/olap_grid_object.h"

namespace varnock {

// The settings that select what a chart shows of its grid.
struct OlapChartSettings {
    // A dimension and the level of it that is shown; 0 for all levels that the grid shows.
    struct Axis {
        CString dimension;
        LONG level = 0;

        friend bool operator==(const Axis&, const Axis&) = default;
    };
    // The `levelMode` in older files for a chart that shows all levels.
    static constexpr LONG allLevels = 1;

    ValueGridLayout layout = ValueGridLayout::columns;
    LONG levelMode = 0;
    // Whether the groups are divided into series.
    bool subdivide = false;
    // The dimension of the chart's groups, then that of its series. If both are levels of one dimension, each
    // member of the series' level has its value in the group of its ancestor.
    std::array<Axis, 2> axes{};
    // Conditions for dimensions that are on the grid's axes, but not in the chart.
    QualifyDimConditions conditions{};
    // Not used, but saved for other readers of the report.
    std::vector<CString> conditionNames{};

    // Reads or writes the axes as a list of levels and a list of names.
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

    // None after the grid has been deleted.
    RDOlapGridObject* gridObject() const noexcept { return grid_; }
    void setGridObject(RDOlapGridObject* grid);
    // Returns the dimension of the chart's groups (0) or series (1), with the levels that the grid shows.
    // None if the grid doesn't show the dimension.
    std::optional<OlapAxisDimension> findAxisDimension(std::size_t axis) const;
    bool showsOneDimensionTwice() const;

    // Turns the grid's view into the chart's, with the groups on the columns and the series on the rows.
    ErrorNumber arrangeView(OlapView& view) const;
    // Replaces paths of members, which older files have in the conditions, by the members' unique names.
    ErrorNumber resolveConditionMembers(const OlapConnection& cube);

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber finishReading() override;

    OlapChartSettings settings;

private:
    void fields(RecordFields& record) override;
    void chooseAxesByLayout();
    void followGrid();

    RDOlapGridObject* grid_ = nullptr;
    // The grid's number from a file, until the report has loaded its grids.
    std::optional<BYTE> storedGridId_;
};

}  // namespace varnock
