// From the totals and records of one group of the report to the numbers of a chart or map.
#pragma once

#include "totals/chart_values/chart_value_grid.h"
#include "totals/tree/totaller.h"

namespace varnock {

class RDCrossTabValueGridDefinition;

// Fills an empty grid for the group that holds the record, on the level of the grid's owner; nothing without
// records. `records` serve where values are known only while printing. Values of OLAP grids don't come from
// here (totals/olap/olap_slices.h).
ErrorNumber buildValueGrid(DSTotaller& totaller, DWORD recordIndex, PrintedRecords& records,
                           DSGridValueBase& grid);

// Fills an empty grid for a chart or map of a cross-tab, from its `cells`.
ErrorNumber fillChartFromCrossTab(const RDCrossTabValueGridDefinition& definition, const DSValueGrid& cells,
                                  DSGridValueBase& grid);

}  // namespace varnock
