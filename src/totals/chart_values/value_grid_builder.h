// From the totals and records of one group of the report to the numbers of a chart or map.
#pragma once

#include "totals/chart_values/chart_value_grid.h"
#include "totals/tree/totaller.h"

namespace varnock {

class RDAnalysisObject;
class RDCrossTabValueGridDefinition;
class RDGroupOptions;

// Fills an empty grid for the group that holds the record, on the level of the grid's owner; nothing without
// records. `records` serve where values are known only while printing. Values of OLAP grids don't come from
// here (totals/olap/olap_slices.h).
ErrorNumber buildValueGrid(DSTotaller& totaller, DWORD recordIndex, PrintedRecords& records,
                           DSGridValueBase& grid);

// What stands behind the label of a group: its value or, without one, its name. Dates and times become the
// beginning of their period, since `value` is that of any one record.
ErrorNumber makeLabelItem(const RDGroupOptions* options, DSFieldDataValue* value, const CString& name,
                          CountedPtr<DSCachedDataValue>& item);

// The group whose totals stand in that cell of the grid of a chart of groups; none where none do. `whole` is
// the group that the grid was filled for.
ErrorNumber findGroupOfCell(RDAnalysisObject& chart, const TotallerGroup& whole, DWORD row, DWORD column,
                            std::optional<TotallerGroup>& group);

// Fills an empty grid for a chart or map of a cross-tab, from its `cells`.
ErrorNumber fillChartFromCrossTab(const RDCrossTabValueGridDefinition& definition, const DSValueGrid& cells,
                                  DSGridValueBase& grid);

}  // namespace varnock
