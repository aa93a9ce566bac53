// What the chart adapter asks of the chart that it draws.
#pragma once

#include <memory>

#include "platform/base/types.h"
#include "platform/text/string.h"

namespace varnock {

class DSGridValueBase;
class RDChartStyle;

// Rows are series and columns groups. `lastRow` and `lastColumn` are part of the range.
struct ChartDataRange {
    LONG firstRow = 0;
    LONG firstColumn = 0;
    LONG lastRow = -1;
    LONG lastColumn = -1;

    friend bool operator==(const ChartDataRange&, const ChartDataRange&) = default;
};

// A place in the value grid; negative where it has no row, or no column.
struct ChartCell {
    LONG row = -1;
    LONG column = -1;

    friend bool operator==(const ChartCell&, const ChartCell&) = default;
};

class IChartDataProvider {
public:
    IChartDataProvider(const IChartDataProvider&) = delete;
    IChartDataProvider& operator=(const IChartDataProvider&) = delete;

    // Each is none while the chart lacks it.
    virtual RDChartStyle* getStyle() = 0;
    virtual DSGridValueBase* getValueGrid() = 0;
    // It may name the group that the chart stands in.
    virtual CString getSubtitle() = 0;
    // In twips.
    virtual SIZE getObjectSize() = 0;
    // The part of the grid that is drawn.
    virtual ChartDataRange getRange() = 0;
    // False when the chart can only show everything.
    virtual bool setRange(const ChartDataRange& range) = 0;
    // A slice is to be detached.
    virtual bool isSplitStyle() = 0;
    // Whether there is something behind the cell to drill down to. The provider may name another cell.
    virtual bool checkCell(ChartCell& cell) = 0;

    // Expires with the provider; it keeps nothing alive.
    std::weak_ptr<IChartDataProvider> observe() const noexcept { return self_; }

protected:
    IChartDataProvider() = default;
    ~IChartDataProvider() = default;

private:
    std::shared_ptr<IChartDataProvider> self_{this, [](IChartDataProvider*) {}};
};

}  // namespace varnock
