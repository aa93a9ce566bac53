/*
 * Keeps the report context and the analysis for one range of levels, and compares the report with
 * the analysis that existing records were read with. A change marks the set stale, which drops the
 * stored comparisons. `prepare` then updates the context, and `compare` relies on that. It checks
 * a copy, so that the records can keep their old analysis, and stores the result for other sources
 * with the same one.
 */
#include "records/manager/data_set.h"

#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_definition.h"

namespace varnock {

DSDataSet::DSDataSet(RDReportDefinition& report, AnalysisHost& host, LevelRange range)
    : host_(host), range_(range), context_(new DSReportContext(report)) {
    clearAnalysis();
}

void DSDataSet::setLevels(LevelRange range) noexcept {
    if (std::exchange(range_, range) != range) markStale();
}

bool DSDataSet::includesDetails() const {
    // The level after the last group stands for the details: with 3 groups, a range must end at 4
    // to include them.
    return range_.last > context_->report().getGroupCount();
}

void DSDataSet::prepare(WORD rangeStart) {
    if (isPrepared_) return;
    const RDReportDefinition& report = context_->report();
    const bool hasPages = !report.getMainReport() && (rangeStart == 0 || report.showAllHeadersOnDrillDown());
    context_->setRangeStart(rangeStart);
    context_->prepare(range_.first, range_.last, includesDetails(), hasPages);
    isPrepared_ = true;
}

void DSDataSet::markStale() noexcept {
    isPrepared_ = false;
    compared_.clear();
}

void DSDataSet::clearAnalysis() {
    analysis_ = new FirstPassAnalysisObject(*context_, host_);
    markStale();
}

ErrorNumber DSDataSet::compare(FirstPassAnalysisObject& seen, ReportState& now) {
    now = {&seen, {}};
    for (const auto& [former, state] : compared_) {
        // An analysis that an earlier comparison returned already fits the report, so it has no
        // changes.
        if (state.analysis == &seen) return errors::none;
        if (former == &seen) {
            now = state;
            return errors::none;
        }
    }
    DiagnosticsEvent event(u"DataSet checking for datasource changes");
    if (const CountedPtr<FirstPassAnalysisObject> copy = seen.copy()) now.analysis = copy;
    FirstPassAnalysisObject& analysis = *now.analysis;
    if (ErrorNumber error = analysis.checkForChanges(now.changes, analysis.compareRecordSelection()))
        return error;
    // Converts the layout of an older file, unless the check has already replaced it because other columns
    // must be read.
    if (analysis.hasNarrowTexts()) {
        DiagnosticsEvent conversion(u"Beginning Unicode Conversion");
        if (ErrorNumber error = guarded([&] { return analysis.widenLayout(); })) return error;
    }
    const bool isSame = &analysis == &seen || !now.changes.hasChanges();
    // Without changes the records keep `seen`, which takes over the contents of the checked copy.
    // The sources that point to it needn't be told.
    if (isSame && &analysis != &seen) {
        seen.swap(analysis);
        now.analysis = &seen;
    }
    // Stores the result for later calls, unless the check itself has changed the report, by compiling
    // formulas.
    if (isPrepared_) compared_.emplace_back(&seen, isSame ? ReportState{&seen, {}} : now);
    return errors::none;
}

}  // namespace varnock
