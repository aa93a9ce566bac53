// The state of a chart for one group: its own style, if it has one, and the part of the values that it shows.
#pragma once

#include <optional>

#include "charts/model/chart_data_provider.h"
#include "charts/model/chart_style.h"
#include "records/instances/object_instance.h"

namespace varnock {

class RDChartObject;

class DSChartInstance final : public DSObjectInstance, public IChartDataProvider {
    VARNOCK_RUNTIME_CLASS(DSChartInstance)

    // Sets the style for this group. For a chart outside all groups, sets the style of the definition,
    // because there is only one instance.
    void setChartStyle(RDChartStyle& style);
    void applyStyle(const CZObject& style) override;
    bool hasOwnState() const override { return static_cast<bool>(ownStyle_); }
    std::size_t getMemoryUse() const override { return 0; }
    void releaseCache() override {}

    // Returns the instance's own style, or else that of the definition.
    RDChartStyle* getStyle() override;
    DSGridValueBase* getValueGrid() override;
    CString getSubtitle() override;
    SIZE getObjectSize() override;
    // Returns the part of the values that is drawn. Only bar and line charts use the part that `setRange` has
    // set.
    ChartDataRange getRange() override;
    // Fails if the part of the values to draw is larger than a chart can show.
    ErrorNumber checkRange();
    // Sets the part of the values to draw. Cuts off rows outside the grid. If columns are outside, moves the
    // range instead, so that it keeps its number of columns.
    bool setRange(const ChartDataRange& range) override;
    bool isSplitStyle() override;
    // Whether the cell shows a group of the report: other values have nothing to drill down to.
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
