// Finds the series of a chart with two levels of groups. Each outer group is a column of the chart, and the
// inner groups of the same value form a series, with one point in each column.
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

// Sets the row of each point's series, and adds missing rows to `grid`. The series are sorted like their
// groups. With `isReordered`, they stay in the order in which they are found, because groups sorted by totals
// or a hierarchy may have another order in each column.
void findRows(std::vector<ChartPoint>& points, const RDGroupOptions& options, bool isReordered,
              DSGridValueBase& grid);

}  // namespace varnock
