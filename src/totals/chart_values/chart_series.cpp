#include "totals/chart_values/chart_series.h"

#include "model/analysis/analysis_object.h"
#include "model/groups/group_options.h"
#include "model/groups/value_ranges.h"
#include "model/report/report_definition.h"

namespace varnock {

namespace {

void sortPoints(std::vector<ChartPoint*>& points, const RDGroupOptions& options, TextOrder texts) {
    const bool descends = options.sortDirection() == QVSortDirection::descending;
    const RDValueRangeList* const specified = options.specifiedGroups();
    for (ChartPoint* point : points) {
        // Puts the group of null values first, or last in descending order.
        if (!point->item->getFieldDefinition()) point->place = descends ? 1 : -1;
        if (!specified) continue;
        const auto isNamed = [&](const RDValueRange& range) {
            return !texts.compare(range.name, point->name);
        };
        point->place = std::ranges::find_if(specified->ranges, isNamed) - specified->ranges.begin();
    }
    std::ranges::stable_sort(points, [descends](const ChartPoint* first, const ChartPoint* second) {
        if (first->place != second->place) return first->place < second->place;
        return descends ? second->item->isLessThan(*first->item) : first->item->isLessThan(*second->item);
    });
}

}  // namespace

void findRows(std::vector<ChartPoint>& points, const RDGroupOptions& options, bool isReordered,
              DSGridValueBase& grid) {
    std::vector<ChartPoint*> bySeries;
    for (ChartPoint& point : points) bySeries.push_back(&point);
    if (!isReordered && options.sortDirection() != QVSortDirection::recordOrder)
        sortPoints(bySeries, options, TextOrder(*grid.getOwner()->getReportDefinition()));
    for (ChartPoint* point : bySeries)
        point->row = grid.findOrAddRowItem(point->column, point->item, options.condition(), point->name);
}

}  // namespace varnock
