// What a data source keeps of its last run when the report has changed, and what it must do again.
#include "database/definition/database_definition.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/data/saved_record_file.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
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
        if (run_.valid.savedRecords && rootVersion_ != root.totalsVersion()) forgetData();
    }
    run_.analysis = &analysis;
    control_.halted = control_.useDataReadSoFar = false;
    control_.askUseDataReadSoFar = true;
    cancel(false, false);

    // Who sorts depends on settings that are no change of the report.
    if (changesHandled_ && !run_.valid.savedRecords && !reader_ && !pendingChanges_.hasChanges() &&
        run_.isPreSorted != willRecordsComeSorted()) {
        changesHandled_ = false;
    }
    if (changesHandled_ && !pendingChanges_.hasChanges() && !run_.selectionPending && !run_.formulasDirty &&
        run_.layout == analysis.layout()) {
        event.logString(u"Nothing has changed", {});
        if (std::exchange(planIsStale_, false)) {
            run_.plan = RecordPlan(*context_, *run_.layout, parameters());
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
    if (changes.hasChanges() || run_.selectionPending || run_.formulasDirty || !run_.valid.view() ||
        !run_.isUnicode || (run_.records && run_.records->awaitsExpansion())) {
        if (ErrorNumber error = loadSoundData()) return error;
    }
    abandonSeparatePass();
    RecordPlan plan(*context_, *run_.analysis->layout(), parameters());
    const bool selectionChanged = maySelectOthers(changes, plan);
    // Grouped records lack the fields by which the database has selected them.
    const bool selectsByUnreadFields = run_.valid.savedRecords && !root_ &&
                                       (selectionChanged || !run_.valid.filter) &&
                                       !run_.analysis->selectionUsesOnlyReadFields();
    const bool readsAnew = changes.has(databaseFields, constantDatabaseFields, linking) ||
                           (changes.has(grouping) && changes.has(groupingRequiresRefresh)) ||
                           !recordsFitLayout() || selectsByUnreadFields;
    if (isDrillDownRoot() && changes.has(recordSelection, grouping, groupSorting, topN)) {
        event.logString(u"Invalidating saved records (its path may lead to another group)", {});
        forgetData();
    } else if (readsAnew) {
        event.logString(u"Invalidating saved records (something in fields/linking changed)", {});
        setRecordsAside();
    } else if (!run_.valid.savedRecords) {
        invalidateSavedRecords();
    }
    SavedRecordFile* oldestRecords = nullptr;
    if (ErrorNumber error = beginWithOldestRecords(oldestRecords)) return error;
    if (run_.valid.savedRecords && !run_.isUnicode) {
        if (ErrorNumber error = moveSavedRecordsToPrevious()) return error;
    }

    const RecordLayoutPtr formerLayout = run_.layout;
    const bool keptVariables = run_.plan.keepsVariables;
    takeLayout(std::move(plan));
    if (!run_.isUnicode) {
        if (ErrorNumber error = widenRecords(oldestRecords)) return error;
    }
    run_.analysis->dropPreviousState();
    if (run_.valid.savedRecords)
        keepWhatHolds(changes, *formerLayout, keptVariables, selectionChanged, event);
    if (run_.valid.savedRecords && needsArrivalOrder()) {
        if (ErrorNumber error = moveSavedRecordsToPrevious()) return error;
    }
    if (!run_.valid.savedRecords) run_.isPreSorted = willRecordsComeSorted();

    fillSpecialValues();
    if (!run_.valid.formulas || changes.has(constantFormulas) || formerLayout != run_.layout) {
        // Unless valid formulas change variables, the final ones are as the constant formulas leave them.
        const bool keepsFinalVariables = run_.valid.formulas && run_.plan.keepsVariables;
        ErrorNumber error = evaluateConstantFormulas();
        if (!error && run_.valid.formulas && !keepsFinalVariables) error = keepFinalVariables();
        if (error) return setError(sourceErrors::constantRecord, error);
    }
    if (!isConnected_) connectFormulaInterface(true);
    decideTwoPasses();
    if (!run_.valid.all()) firstPassFinished_ = false;
    pendingChanges_ = {};
    run_.selectionPending = run_.formulasDirty = false;
    recordsAnalysis_.reset();
    changesHandled_ = true;
    return errors::none;
}

bool DSDataSource::willRecordsComeSorted() const {
    return !root_ && !run_.previousRecords && run_.analysis->decideSortPushDown();
}

bool DSDataSource::maySelectOthers(const ReportChangeSet& changes, const RecordPlan& plan) const {
    using enum DataChange;
    const bool formulasChanged = run_.formulasDirty || changes.has(constantFormulas, recurringFormulas) ||
                                 run_.layout->formulaLength() != run_.analysis->layout()->formulaLength();
    return run_.selectionPending || changes.has(recordSelection, viewTimeSelection) ||
           (changes.has(grouping) && changes.has(groupingRequiresRefilter)) ||
           (formulasChanged && (plan.recordSelection.dependsOnFormulas() || !plan.discardingOrders.empty()));
}

bool DSDataSource::recordsFitLayout() const {
    const SRSavedRecords* records = run_.previousRecords ? run_.previousRecords.get() : run_.records.get();
    return !records || !run_.isUnicode ||
           records->layout().databaseLength() == run_.analysis->layout()->databaseLength();
}

void DSDataSource::takeLayout() {
    takeLayout(RecordPlan(*context_, *run_.analysis->layout(), parameters()));
}

void DSDataSource::takeLayout(RecordPlan plan) {
    run_.layout = run_.analysis->layout();
    run_.plan = std::move(plan);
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
    const bool formulasChanged = run_.formulasDirty || changes.has(recurringFormulas) ||
                                 formerLayout.formulaLength() != run_.layout->formulaLength() ||
                                 (changes.has(constantFormulas) && run_.layout->formulaLength() > 0);
    // Formulas run only for selected records, and may carry values from one of these to the next.
    if (!run_.view->hasRecordFilter() && !run_.view->lostRecordFilter()) run_.valid.formulasOfRejected = true;
    const bool hasOtherValues =
        run_.layout->formulaLength() > 0 && (keptVariables || !run_.valid.formulasOfRejected);
    const bool seesOtherRecords = selectionChanged && !root_ && (hasOtherValues || run_.plan.keepsVariables);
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

    const DSKeyList& keys = run_.analysis->sortKeys();
    if (changes.has(sorting) || !run_.records->keys().isEqual(keys) ||
        (!run_.valid.formulas && keys.hasFormulaKey())) {
        event.logString(u"Invalidating the sort", u"Sort order was changed");
        invalidateSort();
    }
    if (!root_) {
        run_.valid.formulas ? run_.records->setRecordLayout(run_.layout)
                            : run_.records->resetFormulaLayout(run_.layout);
        run_.records->setModeAndKeys(keys, false);
    }
    run_.view->setKeyList(keys);
}

// Saved records are stored sorted. What depends on the order in which they came can't be redone where they
// stand.
bool DSDataSource::needsArrivalOrder() const {
    if (root_) return false;
    return (!run_.valid.formulas && run_.plan.keepsVariables) ||
           (!run_.valid.totaller && !run_.layout->groupOrdinals().empty());
}

ErrorNumber DSDataSource::moveSavedRecordsToPrevious() {
    if (ErrorNumber error = loadSoundData()) return error;
    if (!run_.records) return errors::none;
    run_.previousRecords = run_.records;
    invalidateSavedRecords();
    return errors::none;
}

void DSDataSource::decideTwoPasses() {
    DiagnosticsEvent event(u"Determine if two passes needed");
    const auto decide = [&](bool needed, TextView reason) {
        twoPassesNeeded_ = needed;
        event.logString(needed ? u"Two passes are needed" : u"Two passes are NOT needed", reason);
    };
    if (run_.analysis->isTwoPassesNeeded() || root_) return decide(true, u"Report state requires two passes");
    // Rejected records stand among the others until the view has its filter.
    if (run_.previousRecords && run_.plan.selectsRecords())
        return decide(true, u"Saved records are selected");
    if (run_.isPreSorted || (run_.analysis->sortKeys().empty() && run_.valid.sort)) {
        return decide(false, u"Nothing forces us to use two passes");
    }
    // Saved records can be totalled in their sorted order while they are printed.
    if (run_.valid.savedRecords && run_.valid.formulas && !run_.valid.totaller && getSavedRecordCount() > 0 &&
        run_.analysis->getLookAheadLevel() != 0) {
        return decide(false,
                      run_.valid.filter ? u"Don't know why" : u"Building filter in separate pass already");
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
    run_.previousRecords.reset();
    run_.narrowConstants = {};
    run_.isUnicode = true;
}

void DSDataSource::invalidateSavedRecords() {
    DiagnosticsEvent event(u"Invalidating saved records");
    reader_.reset();
    invalidateTotaller();
    run_.view->setSavedRecords(nullptr);
    run_.records.reset();
    run_.finalVariables.reset();
    constantsStream_.discard();
    run_.valid = {};
    counts_ = {};
    rejected_ = {};
    firstPassFinished_ = false;
}

// The formula images go when the records get their layout.
void DSDataSource::invalidateFormulas() {
    DiagnosticsEvent event(u"Invalidating formulas");
    run_.valid.formulas = false;
    run_.finalVariables.reset();
    invalidateTotaller();
}

void DSDataSource::invalidateFilter() {
    run_.view->clearRecordFilter();
    run_.valid.filter = !run_.plan.selectsRecords();
    invalidateTotaller();
}

void DSDataSource::invalidateSort() {
    getDataSourceManager().clearChanged();
    run_.view->clearSortIndex();
    run_.valid.sort = run_.isPreSorted = false;
    counts_.sortedBatches = 0;
}

void DSDataSource::invalidateTotaller() {
    DiagnosticsEvent event(u"Invalidating totaller");
    const bool hadTotals = totaller_ || run_.valid.totaller;
    getDataSourceManager().clearChanged();
    separatePass_.reset();
    totaller_.reset();
    totallerStream_.discard();
    run_.valid.totaller = false;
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
