// The series of a chart whose columns have inner groups. Each inner group is a point of one series.
#pragma once

#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

class RDGroupOptions;

struct ChartPoint {
    WORD column;
    CString name;
    CountedPtr<DSCachedDataValue> item;
    // Series are sorted by this number, and then by value.
    std::ptrdiff_t place = 0;
    // Unset if the grid is full.
    std::optional<WORD> row = std::nullopt;
};

// Gives each point the row of its series. The series are in the order of their groups. With `isReordered`,
// totals or a hierarchy order the groups, perhaps differently in each column, so the series stay in the order
// in which they are found.
void findRows(std::vector<ChartPoint>& points, const RDGroupOptions& options, bool isReordered,
              DSGridValueBase& grid);

}  // namespace varnock
