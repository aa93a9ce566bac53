// What a chart shows, as collections for hosts. Each call makes a new one.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDChartObject;

// The fields on whose change the chart groups. A chart of an OLAP grid has none, and refuses.
CountedPtr<CZCollection> createChartConditions(RDChartObject& chart);
CountedPtr<CZCollection> createChartSummaries(RDChartObject& chart);

}  // namespace varnock
