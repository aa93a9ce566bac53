/*
 * Collects the longest, shortest and total duration per category, fed by scopes that measure from
 * their construction to their destruction.
 */
#include "model/document/timing_statistics.h"

#include "model/document/report_document.h"
#include "model/objects/subreport_object.h"

namespace varnock {

void TimingStatistics::add(TimingCategory category, DWORD milliseconds, bool counted,
                           const RDSubreportObject* subreport) {
    Times& times = times_[static_cast<std::size_t>(category)];
    times.longest = std::max(times.longest, milliseconds);
    times.shortest = std::min(times.shortest, milliseconds);
    times.total += milliseconds;
    // Uncounted times still change the other values: 30 ms counted, then 10 ms uncounted, give
    // longest 30, shortest 10, total 40 and count 1.
    if (counted) ++times.count;
    // Only a main report passes its time on, once, to the subreport's own statistics.
    if (!subreport || document_.isSubreport()) return;
    if (RDReportDocument* document = subreport->getSubreportDocument())
        document->timingStatistics().add(category, milliseconds, counted, nullptr);
}

TimingScope::TimingScope(TimingStatistics& statistics, TimingCategory category, const TimingOptions& options)
    : statistics_(statistics), category_(category), options_(options) {
    if (options.reset) statistics.reset(category);
}

TimingScope::~TimingScope() {
    // Rounds to the nearest millisecond, so 0.4 ms adds 0.
    const auto elapsed =
        std::chrono::round<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start_);
    statistics_.add(category_, static_cast<DWORD>(elapsed.count()), options_.counted, options_.subreport);
}

}  // namespace varnock
