// What a data source keeps of its last run when the report has changed, and what it must do again.
#include "database/definition/database_definition.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/data/saved_record_file.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "records/source/former_run.h"
#include "records/source/source_errors.h"

namespace varnock {

void DSDataSource::noteReportChanges(const ReportChangeSet& changes,
                                     const CountedPtr<FirstPassAnalysisObject>& former) {
    CountedPtr<FirstPassAnalysisObject>& seen = former_ ? former_->analysis : recordsAnalysis_;
    if (!seen && changes.hasChanges()) seen = former;
    for (std::size_t index = 0; index < ReportChangeSet::count; ++index) {
        if (changes.has(static_cast<DataChange>(index))) pendingChanges_.set(static_cast<DataChange>(index));
    }
    planIsStale_ = true;
}

ErrorNumber DSDataSource::handleReportChanges(FirstPassAnalysisObject& analysis) {
    DiagnosticsEvent event(u"DataSource handling report changes");
    if (root_) {
        DSDataSource& root = root_->recordHolder();
        if (ErrorNumber error = root.handleReportChanges(analysis)) return error;
        if (valid_.savedRecords && rootVersion_ != root.totalsVersion()) forgetData();
    }
    analysis_ = &analysis;
    control_.halted = control_.useDataReadSoFar = false;
    control_.askUseDataReadSoFar = true;
    cancel(false, false);

    // Who sorts depends on settings that are no change of the report.
    if (changesHandled_ && !valid_.savedRecords && !reader_ && !pendingChanges_.hasChanges() &&
        recordsPreSorted_ != willRecordsComeSorted()) {
        changesHandled_ = false;
    }
    if (changesHandled_ && !pendingChanges_.hasChanges() && !selectionPending_ && !formulasDirty_ &&
        layout_ == analysis.layout()) {
        event.logString(u"Nothing has changed", {});
        if (std::exchange(planIsStale_, false)) {
            plan_ = RecordPlan(*context_, *layout_, parameters());
            fillSpecialValues();
        }
        updatePrintDateTime();
        return errors::none;
    }
    const ErrorNumber error = guarded([&] { return applyChanges(event); });
    return error ? cleanUpAfterError(error) : errors::none;
}

ErrorNumber DSDataSource::applyChanges(DiagnosticsEvent& event) {
    using enum DataChange;
    const ReportChangeSet changes = pendingChanges_;
    // Stored records are opened before anything is done to them. Damaged ones are then read anew.
    if (changes.hasChanges() || selectionPending_ || formulasDirty_ || !valid_.view() || !recordsUnicode_ ||
        (savedRecords_ && savedRecords_->awaitsExpansion())) {
        if (ErrorNumber error = loadSoundData()) return error;
    }
    abandonSeparatePass();
    RecordPlan plan(*context_, *analysis_->layout(), parameters());
    const bool selectionChanged = maySelectOthers(changes, plan);
    // Grouped records lack the fields by which the database has selected them.
    const bool selectsByUnreadFields = valid_.savedRecords && !root_ &&
                                       (selectionChanged || !valid_.filter) &&
                                       !analysis_->selectionUsesOnlyReadFields();
    const bool readsAnew = changes.has(databaseFields, constantDatabaseFields, linking) ||
                           (changes.has(grouping) && changes.has(groupingRequiresRefresh)) ||
                           !recordsFitLayout() || selectsByUnreadFields;
    if (isDrillDownRoot() && changes.has(recordSelection, grouping, groupSorting, topN)) {
        event.logString(u"Invalidating saved records (its path may lead to another group)", {});
        forgetData();
    } else if (readsAnew) {
        event.logString(u"Invalidating saved records (something in fields/linking changed)", {});
        setRecordsAside();
    } else if (!valid_.savedRecords) {
        invalidateSavedRecords();
    }
    SavedRecordFile* oldestRecords = nullptr;
    if (ErrorNumber error = beginWithOldestRecords(oldestRecords)) return error;
    if (valid_.savedRecords && !recordsUnicode_) {
        if (ErrorNumber error = moveSavedRecordsToPrevious()) return error;
    }

    const RecordLayoutPtr formerLayout = layout_;
    const bool keptVariables = plan_.keepsVariables;
    takeLayout(std::move(plan));
    if (!recordsUnicode_) {
        if (ErrorNumber error = widenRecords(oldestRecords)) return error;
    }
    analysis_->dropPreviousState();
    if (valid_.savedRecords) keepWhatHolds(changes, *formerLayout, keptVariables, selectionChanged, event);
    if (valid_.savedRecords && needsArrivalOrder()) {
        if (ErrorNumber error = moveSavedRecordsToPrevious()) return error;
    }
    if (!valid_.savedRecords) recordsPreSorted_ = willRecordsComeSorted();

    fillSpecialValues();
    if (!valid_.formulas || changes.has(constantFormulas) || formerLayout != layout_) {
        // Unless valid formulas change variables, the final ones are as the constant formulas leave them.
        const bool keepsFinalVariables = valid_.formulas && plan_.keepsVariables;
        ErrorNumber error = evaluateConstantFormulas();
        if (!error && valid_.formulas && !keepsFinalVariables) error = keepFinalVariables();
        if (error) return setError(sourceErrors::constantRecord, error);
    }
    if (!isConnected_) connectFormulaInterface(true);
    decideTwoPasses();
    if (!valid_.all()) firstPassFinished_ = false;
    pendingChanges_ = {};
    selectionPending_ = formulasDirty_ = false;
    recordsAnalysis_.reset();
    changesHandled_ = true;
    return errors::none;
}

bool DSDataSource::willRecordsComeSorted() const {
    return !root_ && !previousRecords_ && analysis_->decideSortPushDown();
}

bool DSDataSource::maySelectOthers(const ReportChangeSet& changes, const RecordPlan& plan) const {
    using enum DataChange;
    const bool formulasChanged = formulasDirty_ || changes.has(constantFormulas, recurringFormulas) ||
                                 layout_->formulaLength() != analysis_->layout()->formulaLength();
    return selectionPending_ || changes.has(recordSelection, viewTimeSelection) ||
           (changes.has(grouping) && changes.has(groupingRequiresRefilter)) ||
           (formulasChanged && (plan.recordSelection.dependsOnFormulas() || !plan.discardingOrders.empty()));
}

bool DSDataSource::recordsFitLayout() const {
    const SRSavedRecords* records = previousRecords_ ? previousRecords_.get() : savedRecords_.get();
    return !records || !recordsUnicode_ ||
           records->layout().databaseLength() == analysis_->layout()->databaseLength();
}

void DSDataSource::takeLayout() {
    takeLayout(RecordPlan(*context_, *analysis_->layout(), parameters()));
}

void DSDataSource::takeLayout(RecordPlan plan) {
    layout_ = analysis_->layout();
    plan_ = std::move(plan);
    planIsStale_ = false;
    for (DSRecordValueCache* record : {currentRecord_.get(), totalledRecord_.get()}) {
        record->releaseRecord();
        adoptRecord(*record);
    }
}

// The records stay, but what doesn't fit the changes counts as invalid.
void DSDataSource::keepWhatHolds(const ReportChangeSet& changes, const RecordLayout& formerLayout,
                                 bool keptVariables, bool selectionChanged, DiagnosticsEvent& event) {
    using enum DataChange;
    const bool formulasChanged = formulasDirty_ || changes.has(recurringFormulas) ||
                                 formerLayout.formulaLength() != layout_->formulaLength() ||
                                 (changes.has(constantFormulas) && layout_->formulaLength() > 0);
    // Formulas run only for selected records, and may carry values from one of these to the next.
    if (!view_->hasRecordFilter() && !view_->lostRecordFilter()) valid_.formulasOfRejected = true;
    const bool hasOtherValues = layout_->formulaLength() > 0 && (keptVariables || !valid_.formulasOfRejected);
    const bool seesOtherRecords = selectionChanged && !root_ && (hasOtherValues || plan_.keepsVariables);
    if (formulasChanged || seesOtherRecords) {
        event.logString(u"Invalidating Formulas", u"Recurring formula field changed");
        invalidateFormulas();
    }
    if (selectionChanged) {
        event.logString(u"Need to refilter the records", u"Causes us to re-evaluate record selection");
        invalidateFilter();
    }
    if (changes.needsTotalsRebuild() || changes.has(constantFormulas)) {
        event.logString(u"Invalidating totaller", u"User change requires it");
        invalidateTotaller();
    }
    if (changes.has(sorting, groupSelection)) {
        event.logString(u"Deleting second pass grids", u"Sort order or group selection changed");
        getDataSourceManager().dropGridsOf(*this);
    } else if (changes.has(printTimeFormulas, runningTotalFields)) {
        getDataSourceManager().dropGridsOf(*this);
    }

    const DSKeyList& keys = analysis_->sortKeys();
    if (changes.has(sorting) || !savedRecords_->keys().isEqual(keys) ||
        (!valid_.formulas && keys.hasFormulaKey())) {
        event.logString(u"Invalidating the sort", u"Sort order was changed");
        invalidateSort();
    }
    if (!root_) {
        valid_.formulas ? savedRecords_->setRecordLayout(layout_)
                        : savedRecords_->resetFormulaLayout(layout_);
        savedRecords_->setModeAndKeys(keys, false);
    }
    view_->setKeyList(keys);
}

// Saved records are stored sorted. What depends on the order in which they came can't be redone where they
// stand.
bool DSDataSource::needsArrivalOrder() const {
    if (root_) return false;
    return (!valid_.formulas && plan_.keepsVariables) ||
           (!valid_.totaller && !layout_->groupOrdinals().empty());
}

ErrorNumber DSDataSource::moveSavedRecordsToPrevious() {
    if (ErrorNumber error = loadSoundData()) return error;
    if (!savedRecords_) return errors::none;
    previousRecords_ = savedRecords_;
    invalidateSavedRecords();
    return errors::none;
}

void DSDataSource::decideTwoPasses() {
    DiagnosticsEvent event(u"Determine if two passes needed");
    const auto decide = [&](bool needed, TextView reason) {
        twoPassesNeeded_ = needed;
        event.logString(needed ? u"Two passes are needed" : u"Two passes are NOT needed", reason);
    };
    if (analysis_->isTwoPassesNeeded() || root_) return decide(true, u"Report state requires two passes");
    // Rejected records stand among the others until the view has its filter.
    if (previousRecords_ && plan_.selectsRecords()) return decide(true, u"Saved records are selected");
    if (recordsPreSorted_ || (analysis_->sortKeys().empty() && valid_.sort)) {
        return decide(false, u"Nothing forces us to use two passes");
    }
    // Saved records can be totalled in their sorted order while they are printed.
    if (valid_.savedRecords && valid_.formulas && !valid_.totaller && getSavedRecordCount() > 0 &&
        analysis_->getLookAheadLevel() != 0) {
        return decide(false, valid_.filter ? u"Don't know why" : u"Building filter in separate pass already");
    }
    decide(true, u"Records require sorting, but are not pre-sorted");
}

// --- Throwing away

void DSDataSource::forgetData() {
    former_.reset();
    recordsAnalysis_.reset();
    forgetRecords();
}

void DSDataSource::forgetRecords() {
    DiagnosticsEvent event(u"Invalidating data source");
    if (isBusy()) halt();
    invalidateSavedRecords();
    forgetEarlierRecords();
    changesHandled_ = false;
}

void DSDataSource::forgetEarlierRecords() {
    previousRecords_.reset();
    narrowConstants_ = {};
    recordsUnicode_ = true;
}

void DSDataSource::invalidateSavedRecords() {
    DiagnosticsEvent event(u"Invalidating saved records");
    reader_.reset();
    invalidateTotaller();
    view_->setSavedRecords(nullptr);
    savedRecords_.reset();
    finalVariables_.reset();
    constantsStream_.discard();
    valid_ = {};
    counts_ = {};
    rejected_ = {};
    firstPassFinished_ = false;
}

// The formula images go when the records get their layout.
void DSDataSource::invalidateFormulas() {
    DiagnosticsEvent event(u"Invalidating formulas");
    valid_.formulas = false;
    finalVariables_.reset();
    invalidateTotaller();
}

void DSDataSource::invalidateFilter() {
    view_->clearRecordFilter();
    valid_.filter = !plan_.selectsRecords();
    invalidateTotaller();
}

void DSDataSource::invalidateSort() {
    getDataSourceManager().clearChanged();
    view_->clearSortIndex();
    valid_.sort = recordsPreSorted_ = false;
    counts_.sortedBatches = 0;
}

void DSDataSource::invalidateTotaller() {
    DiagnosticsEvent event(u"Invalidating totaller");
    const bool hadTotals = totaller_ || valid_.totaller;
    getDataSourceManager().clearChanged();
    separatePass_.reset();
    totaller_.reset();
    totallerStream_.discard();
    valid_.totaller = false;
    counts_.selected = 0;
    ++totalsVersion_;
    if (!hadTotals) return;

    getDataSourceManager().dropObjectData(*this, false);
    getDataSourceManager().dropGridsOf(*this);
    if (!hasParameterSelection()) {
        for (const AlertInstance& instance : alertInstances()) instance.alert->clearAlertMessage();
        clearAlertInstances();
    }
    announceTotalsChange();
}

}  // namespace varnock
