// What was read stays until something has taken its place: a pass that fails, is cancelled or never begins
// gives the records back that it was to replace.
#include "records/source/former_run.h"

#include "foundation/logs/diagnostics_log.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"

namespace varnock {

void DSDataSource::setRecordsAside() {
    const bool hasRecords = valid_.savedRecords || previousRecords_;
    // Those of another source are kept there.
    if (former_ || !hasRecords || root_) return forgetRecords();
    former_ = std::make_unique<FormerRun>(FormerRun{.analysis = std::exchange(recordsAnalysis_, {}),
                                                    .layout = layout_,
                                                    .plan = plan_,
                                                    .valid = valid_,
                                                    .selectionPending = selectionPending_,
                                                    .formulasDirty = formulasDirty_,
                                                    .recordsPreSorted = recordsPreSorted_,
                                                    .recordsUnicode = recordsUnicode_,
                                                    .records = valid_.savedRecords ? savedRecords_ : nullptr,
                                                    .previousRecords = previousRecords_,
                                                    .view = std::exchange(view_, CountedPtr(new DSDataView)),
                                                    .finalVariables = finalVariables_,
                                                    .constants = constants_,
                                                    .narrowConstants = narrowConstants_,
                                                    .dataDate = dataDate_,
                                                    .dataTime = dataTime_});
    getDataSourceManager().noteRecordsAside(*this);
    forgetRecords();
}

bool DSDataSource::hasRecordsOfItsOwn() const noexcept {
    return !former_ && !recordsAnalysis_ && (valid_.savedRecords || previousRecords_ || reader_);
}

void DSDataSource::markOutOfDate(FirstPassAnalysisObject& analysis) {
    if (reader_ || !analysis_) return;
    analysis_ = &analysis;
    changesHandled_ = false;
}

void DSDataSource::takeRecordsBack(FirstPassAnalysisObject& analysis) {
    if (!former_ || (former_->analysis && former_->analysis != &analysis)) {
        // This source hasn't handled the change that is taken back.
        if (recordsAnalysis_ == &analysis) {
            recordsAnalysis_.reset();
            pendingChanges_ = {};
        }
        return markOutOfDate(analysis);
    }
    DiagnosticsEvent event(u"Taking the former records back");
    const std::unique_ptr<FormerRun> former = std::move(former_);
    forgetRecords();
    analysis_ = &analysis;
    layout_ = former->layout;
    plan_ = std::move(former->plan);
    // Totals are made of the records again.
    valid_ = former->valid;
    valid_.totaller = false;
    selectionPending_ = former->selectionPending;
    formulasDirty_ = former->formulasDirty;
    recordsPreSorted_ = former->recordsPreSorted;
    recordsUnicode_ = former->recordsUnicode;
    savedRecords_ = former->records;
    previousRecords_ = former->previousRecords;
    view_ = former->view;
    finalVariables_ = former->finalVariables;
    constants_ = std::move(former->constants);
    narrowConstants_ = std::move(former->narrowConstants);
    dataDate_ = former->dataDate;
    dataTime_ = former->dataTime;
    counts_.read = getSavedRecordCount();
    if (variables_->copyFrom(finalVariables_.get())) valid_.formulas = false;
    pendingChanges_ = {};
}

}  // namespace varnock
