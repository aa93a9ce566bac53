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

void DSDataSet::clearAnalysis() {
    analysis_ = new FirstPassAnalysisObject(*context_, host_);
    former_.reset();
    selectionChanged_ = hasRecords_ = false;
    markStale();
}

void DSDataSet::bringBack(FirstPassAnalysisObject& analysis) {
    analysis_ = &analysis;
    former_.reset();
    selectionChanged_ = false;
    hasRecords_ = true;
    markStale();
}

void DSDataSet::keepFormerAnalysis() {
    if (!former_ && hasRecords_) former_ = analysis_->copy();
}

bool DSDataSet::compareRecordSelection() {
    if (isAnalysed_) return false;
    keepFormerAnalysis();
    // A new analysis only takes note of the selection.
    const bool changed = analysis_->compareRecordSelection() && hasRecords_;
    selectionChanged_ = selectionChanged_ || changed;
    return changed;
}

ErrorNumber DSDataSet::analyse(ReportChangeSet& changes) {
    DiagnosticsEvent event(u"DataSet checking for datasource changes");
    keepFormerAnalysis();
    ErrorNumber error = analysis_->checkForChanges(changes, selectionChanged_);
    // Records that are read anew for other columns have lost their narrow layout already.
    if (!error && analysis_->hasNarrowTexts()) {
        DiagnosticsEvent conversion(u"Beginning Unicode Conversion");
        error = guarded([this] { return analysis_->widenLayout(); });
    }
    if (error) {
        // It has taken note of changes that its records will never hear of.
        if (former_) bringBack(*former_);
        return error;
    }
    changes.set(DataChange::recordSelection, std::exchange(selectionChanged_, false));
    hasRecords_ = true;
    // Formulas that were compiled meanwhile may have changed the report again.
    isAnalysed_ = isPrepared_;
    return errors::none;
}

}  // namespace varnock
