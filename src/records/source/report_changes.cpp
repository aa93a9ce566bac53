// The handling of report changes: which parts of the last run a data source can keep, and which it must redo.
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

void DSDataSource::noteChanges(const ReportChangeSet& changes) noexcept {
    run_.pending |= changes;
    if (former_) former_->pending |= changes;
}

ErrorNumber DSDataSource::handleReportChanges(const ReportState& now, FirstPassAnalysisObject& ofSet) {
    DiagnosticsEvent event(u"DataSource handling report changes");
    if (root_ && run_.valid.savedRecords && rootVersion_ != root_->recordHolder().totalsVersion())
        forgetData();
    control_.halted = false;

    const bool hasChanges = (run_.pending | now.changes).hasChanges();
    // Checks separately whether the database would now sort the records, because this also depends on
    // settings that aren't report changes, such as a record limit.
    const bool isSortedOtherwise = changesHandled_ && !hasChanges && !run_.valid.savedRecords && !reader_ &&
                                   run_.isPreSorted != willRecordsComeSorted();
    if (changesHandled_ && !hasChanges && !isSortedOtherwise && run_.layout == now.analysis->layout()) {
        event.logString(u"Nothing has changed", {});
        run_.plan = RecordPlan(*context_, *run_.layout, parameters());
        fillSpecialValues();
        return errors::none;
    }
    const ErrorNumber error = guarded([&] { return applyChanges(now, ofSet, event); });
    return error ? cleanUpAfterError(error) : errors::none;
}

// Sets each effect in a single statement, which lists all its causes.
ChangeEffects DSDataSource::effectsOf(const RecordRun& run, const ReportState& now) const {
    using enum DataChange;
    const ReportChangeSet changes = run.pending | now.changes;
    const RecordLayout& layout = *now.analysis->layout();
    const DSKeyList& keys = now.analysis->sortKeys();
    const RecordPlan plan(*context_, layout, parameters());
    const SRSavedRecords* records = run.previousRecords ? run.previousRecords.get() : run.records.get();

    const bool lacksColumns = records && run.isUnicode &&
                              records->layout().databaseLength() != layout.databaseLength() &&
                              !(run.previousRecords && records->layout().hasAllColumnsOf(layout));
    const bool hasFormulas = layout.formulaLength() > 0 || run.layout->formulaLength() > 0;
    const bool formulasChanged = changes.has(constantFormulas, recurringFormulas) ||
                                 layout.formulaLength() != run.layout->formulaLength();
    const bool sortsOtherwise = changes.has(sorting) || (records && !records->keys().isEqual(keys));
    // Whether formulas with variables see the records in the database's own order, not in the report's.
    const bool seesOwnOrder = now.analysis->orderForReading().empty();
    const bool countsOtherwise = sortsOtherwise && records && !root_ && plan.keepsVariables &&
                                 (records->cameSorted() || !seesOwnOrder);
    const bool selectsByFormulas = plan.recordSelection.dependsOnFormulas() || !plan.discardingOrders.empty();

    ChangeEffects effects{};
    effects.losesGroup = isDrillDownRoot() && changes.has(recordSelection, grouping, groupSorting, topN);
    effects.constants = changes.has(constantFormulas) || run.layout != now.analysis->layout();
    effects.selection =
        changes.has(recordSelection, viewTimeSelection, groupingRequiresRefilter, selectionValues) ||
        (formulasChanged && selectsByFormulas);
    // A new selection may change formula values too: formulas run only for selected records and may use
    // variables.
    effects.formulas =
        (formulasChanged && hasFormulas) ||
        (effects.selection && !root_ &&
         (plan.keepsVariables || (hasFormulas && (run.plan.keepsVariables || !run.hasValuesOfRejected())))) ||
        countsOtherwise;
    effects.sorting = sortsOtherwise || ((effects.formulas || !run.valid.formulas) && keys.hasFormulaKey());
    effects.totals = effects.formulas || effects.selection || changes.has(constantFormulas) ||
                     changes.needsTotalsRebuild();
    effects.grids = changes.has(sorting, groupSelection, printTimeFormulas, runningTotalFields);
    effects.formulaValues = changes.has(formulaValues);
    // A selection with variables must see all records again, but those that an earlier selection rejected may
    // not have been stored. If a file doesn't tell how its records were selected, assumes after a change of
    // the selection that none are missing.
    const bool countsTheRest =
        plan.selectsByVariables && (effects.formulas || !run.valid.formulas) &&
        (!run.selection.empty() || (!changes.has(recordSelection) && !run.view->hasRecordFilter()));
    const bool lacksRecords = records && (countsTheRest || !run.selection.serves(document()));
    // Formulas with variables, and groups that follow the order of the records, depend on the database's
    // order. Saved records are stored sorted, so another first pass must restore that order.
    effects.readsKeptRecords =
        !root_ && (((effects.formulas || !run.valid.formulas) && plan.keepsVariables) ||
                   ((effects.totals || !run.valid.totaller) && !layout.groupOrdinals().empty()));
    // The database is read again if
    // - fields, links or records have changed or are missing,
    // - its own order is needed, but the records were read sorted,
    // - a selection with variables would see the records in another order, or
    // - the selection must run again, but the database has grouped the records, and they lack fields that it
    //   uses.
    effects.readsDatabase =
        changes.has(databaseFields, constantDatabaseFields, linking, groupingRequiresRefresh) ||
        lacksColumns || lacksRecords ||
        (records && records->cameSorted() && (keys.empty() || !layout.groupOrdinals().empty())) ||
        (countsOtherwise && (seesOwnOrder || plan.selectsByVariables)) ||
        (run.valid.savedRecords && !root_ &&
         (effects.selection || !run.valid.filter || effects.readsKeptRecords) &&
         !now.analysis->selectionUsesOnlyReadFields());
    return effects;
}

ErrorNumber DSDataSource::applyChanges(const ReportState& now, FirstPassAnalysisObject& ofSet,
                                       DiagnosticsEvent& event) {
    // Loads the saved records first, so that damaged ones are found and read from the database again.
    if ((run_.pending | now.changes).hasChanges() || !run_.valid.view() || !run_.isUnicode ||
        (run_.records && run_.records->awaitsExpansion())) {
        if (ErrorNumber error = loadSoundData()) return error;
    }
    abandonSeparatePass();
    const ChangeEffects effects = effectsOf(run_, now);
    if (effects.formulaValues) ++formulaChanges_;
    if (effects.losesGroup) {
        event.logString(u"Invalidating saved records (its path may lead to another group)", {});
        forgetData();
    } else if (effects.readsDatabase) {
        event.logString(u"Invalidating saved records (something in fields/linking changed)", {});
        setRecordsAside();
    } else if (!run_.valid.savedRecords) {
        invalidateSavedRecords();
    }
    // Adds the changes only after `setRecordsAside`, so that the former run doesn't get them, and can be
    // restored if they are undone.
    run_.pending |= now.changes;
    // Notes that the constants must be computed again. If a later step fails, the next check can't tell this
    // from the layout, which is already the new one.
    if (effects.constants) run_.pending.set(DataChange::constantFormulas);
    run_.analysis = run_.valid.savedRecords || run_.previousRecords ? now.analysis.get() : &ofSet;
    SavedRecordFile* oldestRecords = nullptr;
    if (ErrorNumber error = beginWithOldestRecords(oldestRecords)) return error;
    if (run_.valid.savedRecords && !run_.isUnicode) {
        if (ErrorNumber error = moveSavedRecordsToPrevious()) return error;
    }

    switchLayout();
    if (!run_.isUnicode) {
        if (ErrorNumber error = widenRecords(oldestRecords)) return error;
    }
    run_.analysis->dropPreviousState();
    if (run_.valid.savedRecords) {
        invalidateParts(effects, event);
        if (ErrorNumber error = effects.readsKeptRecords ? moveSavedRecordsToPrevious() : errors::none)
            return error;
    }
    if (!run_.valid.savedRecords) run_.isPreSorted = willRecordsComeSorted();

    fillSpecialValues();
    if (!run_.valid.formulas || effects.constants) {
        // Whether formulas that ran for the records have set the variables, so that the saved final values
        // stay valid. Otherwise, the values are saved again below.
        const bool keepsFinalVariables = run_.valid.formulas && run_.plan.keepsVariables;
        ErrorNumber error = evaluateConstantFormulas();
        if (!error && run_.valid.formulas && !keepsFinalVariables) error = keepFinalVariables();
        if (error) return setError(sourceErrors::constantRecord, error);
    }
    if (!isConnected_) connectFormulaInterface(true);
    decideTwoPasses();
    if (!run_.valid.all()) firstPassFinished_ = false;
    run_.pending = {};
    changesHandled_ = true;
    return errors::none;
}

bool DSDataSource::willRecordsComeSorted() const {
    return !root_ && !run_.previousRecords && run_.analysis->decideSortPushDown();
}

void DSDataSource::switchLayout() {
    run_.layout = run_.analysis->layout();
    run_.plan = RecordPlan(*context_, *run_.layout, parameters());
    currentRecord_->releaseRecord();
    adoptRecord(*currentRecord_);
}

// Marks the affected parts of the run as invalid, but keeps the records.
void DSDataSource::invalidateParts(const ChangeEffects& effects, DiagnosticsEvent& event) {
    run_.valid.formulasOfRejected = run_.hasValuesOfRejected();
    if (effects.formulas) {
        event.logString(u"Invalidating Formulas", u"Recurring formula field changed");
        const DiagnosticsEvent inner(u"Invalidating formulas");
        run_.valid.formulas = false;
        run_.finalVariables.reset();
    }
    if (effects.selection) {
        event.logString(u"Need to refilter the records", u"Causes us to re-evaluate record selection");
        run_.view->clearRecordFilter();
        run_.valid.filter = !run_.plan.selectsRecords();
    }
    if (effects.totals) {
        event.logString(u"Invalidating totaller", u"User change requires it");
        invalidateTotaller();
    }
    if (run_.pending.has(DataChange::sorting, DataChange::groupSelection))
        event.logString(u"Deleting second pass grids", u"Sort order or group selection changed");
    if (effects.grids) getDataSourceManager().dropGridsOf(*this);
    if (effects.sorting) {
        event.logString(u"Invalidating the sort", u"Sort order was changed");
        getDataSourceManager().clearChanged();
        run_.view->clearSortIndex();
        run_.valid.sort = run_.isPreSorted = false;
        counts_.sortedBatches = 0;
    }
    const DSKeyList& keys = run_.analysis->sortKeys();
    if (!root_) {
        if (run_.valid.formulas)
            run_.records->setRecordLayout(run_.layout);
        else
            run_.records->resetFormulaLayout(run_.layout);
        run_.records->setModeAndKeys(keys, false);
    }
    run_.view->setKeyList(keys);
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
    // Rejected saved records are stored among the others, so nothing can be printed until they are filtered
    // out.
    if (run_.previousRecords && run_.plan.selectsRecords())
        return decide(true, u"Saved records are selected");
    if (run_.isPreSorted || (run_.analysis->sortKeys().empty() && run_.valid.sort)) {
        return decide(false, u"Nothing forces us to use two passes");
    }
    // Needs no second pass if the formulas are valid: saved records can be totalled in print order while they
    // are printed, unless the totals of the whole report are needed first.
    if (run_.valid.savedRecords && run_.valid.formulas && !run_.valid.totaller && getSavedRecordCount() > 0 &&
        run_.analysis->getLookAheadLevel() != 0) {
        return decide(false,
                      run_.valid.filter ? u"Don't know why" : u"Building filter in separate pass already");
    }
    decide(true, u"Records require sorting, but are not pre-sorted");
}

// --- Dropping data

void DSDataSource::forgetData() {
    former_.reset();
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
