#include "records/analysis/change_set.h"

#include <iterator>

#include "foundation/logs/diagnostics_log.h"

namespace varnock {

namespace {

constexpr const char16_t* dataChangeTexts[] = {u"Database fields changed",
                                               u"Constant DB fields changed",
                                               u"Summary fields changed",
                                               u"Running total fields changed",
                                               u"Record Selection",
                                               u"Group Selection",
                                               u"Grouping",
                                               u"Grouping requires refilter",
                                               u"Grouping requires refresh",
                                               u"CrossTabGrouping",
                                               u"Constant Formula fields changed",
                                               u"Recurring Formula fields changed",
                                               u"Print Time Formula fields changed",
                                               u"Print Time Formula order",
                                               u"Formula values",
                                               u"Linking",
                                               u"Sorting",
                                               u"GroupSorting",
                                               u"TopN",
                                               u"Row Restriction Formula",
                                               u"View Time Record Selection",
                                               u"Group Name Formula",
                                               u"First Pass Analysis Object",
                                               u"Alerts",
                                               u"Selection values"};
static_assert(std::size(dataChangeTexts) == ReportChangeSet::count);

}  // namespace

bool ReportChangeSet::needsTotalsRebuild() const {
    using enum DataChange;
    return has(summaryFields, grouping, crossTabGrouping, groupSorting, topN, groupNameFormula,
               analysisObject, alerts);
}

void ReportChangeSet::log(DiagnosticsEvent& event) const {
    for (std::size_t change = 0; change < count; ++change) {
        if (flags_[change]) event.logBool(dataChangeTexts[change], true);
    }
}

}  // namespace varnock
