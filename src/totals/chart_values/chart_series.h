// The series of a chart whose columns have groups of their own: each of these is a point of one of them.
#pragma once

#include "totals/chart_values/chart_value_grid.h"

namespace varnock {

class RDGroupOptions;

struct ChartPoint {
    WORD column;
    CString name;
    CountedPtr<DSCachedDataValue> item;
    // Series are in the order of their places, and by value within one.
    std::ptrdiff_t place = 0;
    // None where the grid is full.
    std::optional<WORD> row = std::nullopt;
};

// Gives each point the row of its series. Series stand in the order of their groups, also those that the
// first columns lack. Where totals or a hierarchy decide about that order (`isReordered`), it may differ from
// column to column, and series stand as they are found.
void findRows(std::vector<ChartPoint>& points, const RDGroupOptions& options, bool isReordered,
              DSGridValueBase& grid);

}  // namespace varnock
