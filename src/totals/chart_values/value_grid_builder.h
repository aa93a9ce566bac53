// Functions that compute the numbers of a chart or map from the totals and records of one group of the
// report.
#pragma once

#include "totals/chart_values/chart_value_grid.h"
#include "totals/tree/totaller.h"

namespace varnock {

class RDAnalysisObject;
class RDCrossTabValueGridDefinition;
class RDGroupOptions;

// Fills the empty grid of a chart or map with the values of the record's group on the level where the chart
// is placed. Does nothing if there are no records. `records` provides values that are known only while
// printing. For OLAP grids, see totals/olap/olap_slices.h.
ErrorNumber buildValueGrid(DSTotaller& totaller, DWORD recordIndex, PrintedRecords& records,
                           DSGridValueBase& grid);

// Returns what a group's label stands for: its value or, if it has none, its name. Dates and times are moved
// to the beginning of their period, because `value` may be from any record of the group.
ErrorNumber makeLabelItem(const RDGroupOptions* options, DSFieldDataValue* value, const CString& name,
                          CountedPtr<DSCachedDataValue>& item);

// Finds the group whose totals a cell of the chart shows, if any. The chart must show groups, and `whole` is
// the group of the report for which its grid was filled.
ErrorNumber findGroupOfCell(RDAnalysisObject& chart, const TotallerGroup& whole, DWORD row, DWORD column,
                            std::optional<TotallerGroup>& group);

// Fills an empty grid for a chart or map that shows a cross-tab, whose values are in `cells`.
ErrorNumber fillChartFromCrossTab(const RDCrossTabValueGridDefinition& definition, const DSValueGrid& cells,
                                  DSGridValueBase& grid);

}  // namespace varnock
