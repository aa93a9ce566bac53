// The interface through which the chart adapter gets the style and the values of the chart that it draws.
#pragma once

#include <memory>

#include "platform/base/types.h"
#include "platform/text/string.h"

namespace varnock {

class DSGridValueBase;
class RDChartStyle;

// A part of the value grid, in which rows are series, and columns are groups. Includes `lastRow` and
// `lastColumn`.
struct ChartDataRange {
    LONG firstRow = 0;
    LONG firstColumn = 0;
    LONG lastRow = -1;
    LONG lastColumn = -1;

    friend bool operator==(const ChartDataRange&, const ChartDataRange&) = default;
};

// A cell of the value grid. `row` is negative for a whole column, and `column` for a whole row.
struct ChartCell {
    LONG row = -1;
    LONG column = -1;

    friend bool operator==(const ChartCell&, const ChartCell&) = default;
};

class IChartDataProvider {
public:
    IChartDataProvider(const IChartDataProvider&) = delete;
    IChartDataProvider& operator=(const IChartDataProvider&) = delete;

    // These two functions return null if the chart has no style or no value grid.
    virtual RDChartStyle* getStyle() = 0;
    virtual DSGridValueBase* getValueGrid() = 0;
    // Returns the subtitle, which may name the group that contains the chart.
    virtual CString getSubtitle() = 0;
    // In twips.
    virtual SIZE getObjectSize() = 0;
    // Returns the part of the value grid that is drawn.
    virtual ChartDataRange getRange() = 0;
    // Returns false if the chart can't show only a part of the grid.
    virtual bool setRange(const ChartDataRange& range) = 0;
    // Whether a slice of the pie is detached.
    virtual bool isSplitStyle() = 0;
    // Whether there is a group behind the cell to drill down to. May change `cell` to the cell that stands
    // for the whole group.
    virtual bool checkCell(ChartCell& cell) = 0;

    // Returns a weak pointer that expires when the provider is deleted.
    std::weak_ptr<IChartDataProvider> observe() const noexcept { return self_; }

protected:
    IChartDataProvider() = default;
    ~IChartDataProvider() = default;

private:
    std::shared_ptr<IChartDataProvider> self_{this, [](IChartDataProvider*) {}};
};

}  // namespace varnock
