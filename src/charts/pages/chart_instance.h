// What a chart keeps for one group: a style of its own, if it has one, and the part of the values it shows.
#pragma once

#include <optional>

#include "charts/model/chart_data_provider.h"
#include "charts/model/chart_style.h"
#include "records/instances/object_instance.h"

namespace varnock {

class RDChartObject;

class DSChartInstance final : public DSObjectInstance, public IChartDataProvider {
    VARNOCK_RUNTIME_CLASS(DSChartInstance)

    // A chart outside all groups has one instance, and the style goes to its definition.
    void setChartStyle(RDChartStyle& style);
    void applyStyle(const CZObject& style) override;
    bool hasOwnState() const override { return static_cast<bool>(ownStyle_); }
    std::size_t getMemoryUse() const override { return 0; }
    void releaseCache() override {}

    // Its own, or else the definition's.
    RDChartStyle* getStyle() override;
    DSGridValueBase* getValueGrid() override;
    CString getSubtitle() override;
    SIZE getObjectSize() override;
    // Only bars and lines show a part.
    ChartDataRange getRange() override;
    // Fails when the chart would have to leave some of that out.
    ErrorNumber checkRange();
    // Rows are cut to those of the grid; columns move, so that as many stay in view.
    bool setRange(const ChartDataRange& range) override;
    bool isSplitStyle() override;
    // Only charts of the report's groups have groups to drill down to.
    bool checkCell(ChartCell& cell) override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream) override;

private:
    RDChartObject& chart() const;
    void fields(RecordFields& record);
    void ownFields(RecordFields& record, bool& hasOwnStyle);

    CountedPtr<RDChartStyle> ownStyle_;
    std::optional<ChartDataRange> range_;
};

}  // namespace varnock
