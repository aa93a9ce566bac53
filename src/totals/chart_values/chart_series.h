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

// Gives each point the row of its series. Sorts the series by group, even if the first columns don't have all
// groups. With `isReordered`, totals or a hierarchy determine the order of the groups, which may differ
// between columns, so the series stay in the order in which they are found.
void findRows(std::vector<ChartPoint>& points, const RDGroupOptions& options, bool isReordered,
              DSGridValueBase& grid);

}  // namespace varnock
