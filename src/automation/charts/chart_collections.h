// The condition fields and summaries of a chart, as collections for hosts. Each call makes a new one.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDChartObject;

// Contains the fields by which the chart groups its values. Refuses a chart of an OLAP grid, which has none.
CountedPtr<CZCollection> createChartConditions(RDChartObject& chart);
CountedPtr<CZCollection> createChartSummaries(RDChartObject& chart);

}  // namespace varnock
