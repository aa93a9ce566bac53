// Updating the data sources before a run or a save, after changes of the report, its parameters or its
// database.
#include <algorithm>

#include "database/definition/database_definition.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_change.h"
#include "model/report/report_definition.h"
#include "model/settings/database_options.h"
#include "records/document/data_document.h"
#include "records/document/report_view.h"
#include "records/manager/data_set.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"

namespace varnock {

ErrorNumber DataSourceManager::checkForDataSourceChanges(DSDataSourceBase*& source,
                                                         const RunPreparation& next) {
    if (!source) return errors::none;
    DiagnosticsEvent event(u"Checking for data source changes");
    ObservedPtr<DSDataSourceBase> checked = source;
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        if (ErrorNumber failed = report().upgradeOldOlapReport()) return failed;
        if (next.parameters &&
            (!report().subreports().areLinksComplete() || !next.parameters->isComplete(next.requireValues))) {
            if (ErrorNumber failed = applyReportParameters(*next.parameters, next.requireValues))
                return failed;
        }
        if (!checked) return setError(errors::notSupported);
        const auto followRun = [&](auto* follower) {
            const auto* run = next.parameters ? next.parameters->findParameterSet(&document_) : nullptr;
            if (follower && run) follower->copyMissingValues(*run);
        };
        followRun(checked.get());

        // Copies the parameters, because each check may delete the source. A second check follows if the
        // database can't group the records after all, and another one if the database has to be verified.
        DSDataSourceParameters parameters = checked->parameters();
        ErrorNumber failed = checkOnce(checked, parameters, next);
        if (!failed && refuseGroupingOnServer(*checked.get())) failed = checkOnce(checked, parameters, next);
        if (!checked || !needsVerifying(checked.get())) return failed;
        return verifyAndRetry(failed, parameters, next.parameters, [&] {
            followRun(&parameters);
            followRun(checked.get());
            return checkOnce(checked, parameters, next);
        });
    });
    source = checked.get();
    if (!error) return errors::none;
    const CZErrorInfoPtr reason = ensureCurrentError(error);
    if (checked && checked->recordHolder().isWaiting()) checked->recordHolder().restoreFormerRun();
    return setCurrentError(reason);
}

ErrorNumber DataSourceManager::checkOnce(ObservedPtr<DSDataSourceBase>& source,
                                         const DSDataSourceParameters& parameters,
                                         const RunPreparation& next) {
    if (ErrorNumber error = updateAllLevelRanges(true)) return error;
    if (hasSavedDataChanged()) discardAllSavedData(true);
    if (ErrorNumber error = updateLevelRanges()) return error;
    if (!source) {
        DSDataSourceBase* found = nullptr;
        if (ErrorNumber error = findDataSourceForParameters(parameters, found)) return error;
        source = found;
    }
    return bringInLine(source->recordHolder(), &next);
}

// Updates the source after changes of the report. This is the only place where this happens. If `next` is
// null, there is no run, and nothing is read again.
ErrorNumber DataSourceManager::bringInLine(DSDataSource& source, const RunPreparation* next) {
    if (DSDataSource* const shown = source.sourceOfRecords()) {
        if (ErrorNumber error = bringInLine(*shown, next)) return error;
    }
    DSDataSet& dataSet = *nodeOf(source)->dataSet;
    const auto compare = [&](FirstPassAnalysisObject& seen, ReportState& now) {
        prepare(dataSet);
        return dataSet.compare(seen, now);
    };
    ReportState now;
    if (const RecordRun* former = source.formerRun(); former && !isSearching_) {
        if (ErrorNumber error = compare(*former->analysis, now)) return error;
        if (source.isWaiting() ||
            (former->analysis != source.run().analysis && !source.effectsOf(*former, now).readsDatabase))
            source.restoreFormerRun();
    }
    ReportState ofSet;
    if (ErrorNumber error = compare(dataSet.analysis(), ofSet)) return error;
    // Checks the report only now, because this needs compiled formulas.
    if (ErrorNumber error = next && !next->whileLoading ? report().checkReport() : errors::none) return error;

    FirstPassAnalysisObject* const seen = source.run().analysis.get();
    const bool isOfSet = seen == &dataSet.analysis();
    now = ofSet;
    if (ErrorNumber error = seen && !isOfSet ? compare(*seen, now) : errors::none) return error;
    if (source.isOlderThanMainReport()) now.changes.set(DataChange::databaseFields);
    const auto readsDatabase = [&] { return source.effectsOf(source.run(), now).readsDatabase; };
    if (!next && readsDatabase()) {
        // After a refresh that couldn't be completed, the former records still fit the report, so a file gets
        // them with their groups and totals.
        const RecordRun& run = source.run();
        if (!run.pending.hasChanges() && now.changes == ReportChangeSet{DataChange::linking})
            return source.handleReportChanges({run.analysis, {}}, *run.analysis);
        source.markOutOfDate();
        return errors::none;
    }
    // Gives the source's records the same columns as those of the other sources in its data set, because a
    // file can't store different ones.
    if ((!next || next->forFile) && !isOfSet && source.hasSavedRecords() &&
        !hasColumnsOf(source, *ofSet.analysis) && !readsDatabase()) {
        if (source.run().layout->hasAllColumnsOf(*ofSet.analysis->layout())) {
            if (ErrorNumber error = source.switchAnalysis(*ofSet.analysis)) return error;
            now.analysis = ofSet.analysis;
        } else if (next) {
            now.changes.set(DataChange::databaseFields);
        }
    }
    if (ErrorNumber error = source.handleReportChanges(now, *ofSet.analysis)) return error;
    if (next || isOfSet) dataSet.setAnalysis(*source.run().analysis);
    return errors::none;
}

ErrorNumber DataSourceManager::checkForSavedDataChanges() {
    DiagnosticsEvent event(u"Checking for saved data changes");
    if (!document_.reportDefinition()) return errors::none;
    if (ErrorNumber error = report().upgradeOldOlapReport()) return error;
    if (ErrorNumber error = updateReportParameters()) return error;
    if (nodes_.empty()) return errors::none;
    if (ErrorNumber error = updateAllLevelRanges(false)) return error;
    if (levelRangesStale_) {
        for (DSDataSource* source : readingSources()) source->markOutOfDate();
        return errors::none;
    }
    for (const auto& source : observeAllSources()) {
        if (!source) continue;
        if (ErrorNumber error = bringInLine(source->recordHolder(), nullptr)) return error;
    }
    return errors::none;
}

ErrorNumber DataSourceManager::updateAllLevelRanges(bool isForRun) {
    if (ErrorNumber error = updateLevelRanges(isForRun)) return error;
    for (DataSourceManager* subreport : subreportManagers()) {
        if (ErrorNumber error = subreport->updateLevelRanges(isForRun)) return error;
    }
    return errors::none;
}

// --- Records from earlier reads

std::vector<DSDataSource*> DataSourceManager::readingSources(const DSDataSet* of) const {
    std::vector<DSDataSource*> sources;
    for (const auto& [handle, node] : nodes_) {
        if ((!of || node.dataSet == of) && node.source->getKind() == DSDataSourceBase::Kind::reading)
            sources.push_back(&node.source->recordHolder());
    }
    return sources;
}

bool DataSourceManager::hasColumnsOf(const DSDataSource& source, const FirstPassAnalysisObject& analysis) {
    const RecordRun& run = source.run();
    return run.analysis && run.analysis->rowsOrigin() == analysis.rowsOrigin() &&
           run.layout->hasSameColumns(*analysis.layout());
}

void DataSourceManager::beginSearch() {
    isSearching_ = true;
    for (DSDataSource* source : readingSources()) source->beginSearch();
}

void DataSourceManager::endSearch() {
    isSearching_ = false;
    for (DSDataSource* source : readingSources()) source->endSearch();
}

void DataSourceManager::storeColumnsOf(const DSDataSource& source) {
    nodeOf(source)->dataSet->setAnalysis(*source.run().analysis);
}

void DataSourceManager::restoreFormerRuns() const {
    for (DSDataSource* source : readingSources()) {
        if (source->formerRun()) source->restoreFormerRun();
    }
}

void DataSourceManager::beginRefresh() {
    // Replaces a refresh that is unfinished, so that the records from before it are still known as such.
    if (hasRecordsFromBeforeRefresh()) undoRefresh();
    origins_.refresh(report());
    setCubeDataAside();
    forgetDatabase();
}

void DataSourceManager::undoRefresh() {
    if (origins_.beforeRefresh()) restoreCubeData();
    origins_.undoRefresh();
    resetDataSetStates();
}

bool DataSourceManager::hasRecordsFromBeforeRefresh() const {
    const std::vector<DSDataSource*> sources = readingSources();
    const auto isFormer = [this](const RecordRun* run) {
        return run && run->analysis && run->analysis->rowsOrigin() == origins_.beforeRefresh();
    };
    // Checks the current runs too, because a save may already have restored the former ones.
    return std::ranges::any_of(sources, isFormer, &DSDataSource::formerRun) ||
           (!sources.empty() && std::ranges::all_of(sources, [&](const DSDataSource* source) {
               return source->hasSavedRecords() && isFormer(&source->run());
           }));
}

void DataSourceManager::beginTableChange() {
    origins_.begin(report());
    for (DataSourceManager* subreport : subreportManagers()) subreport->origins_.begin(subreport->report());
}

void DataSourceManager::endTableChange(bool withLogon) {
    document_.dropPreviewPicture();
    document_.rootReport().discardViewFormatInfos();
    // Reads the tables again even if their locations are the same, because a host that sets them again wants
    // new records.
    if (!origins_.follow(report()) || withLogon) origins_.renew(report());
    forgetDatabase();
    for (DataSourceManager* subreport : subreportManagers()) {
        if (subreport->origins_.follow(subreport->report())) subreport->forgetDatabase();
    }
}

void DataSourceManager::forgetDatabase() {
    isVerified_ = serverGroupingRefused_ = changed_ = false;
    resetDataSetStates();
}

bool DataSourceManager::hasCurrentRows() const {
    const auto isCurrent = [this](const RecordRun* run) {
        return run && run->analysis->rowsOrigin() == origins_.present();
    };
    return std::ranges::all_of(readingSources(), [&](const DSDataSource* source) {
        return !source->hasSavedRecords() || isCurrent(&source->run()) || isCurrent(source->formerRun());
    });
}

bool DataSourceManager::staysOut(const FirstPassAnalysisObject& analysis) const {
    return origins_.isElsewhere(analysis.rowsOrigin()) || !analysis.hasPresentTextOrder();
}

bool DataSourceManager::leavesRecordsOut() const {
    return std::ranges::any_of(readingSources(), [this](const DSDataSource* source) {
        return source->hasSavedRecords() && staysOut(*source->run().analysis);
    });
}

ErrorNumber DataSourceManager::prepareToStore() {
    // If only a part of the report has been read again, restores all former records, because a file must not
    // mix old and new ones.
    const DataSourceManager& main = document_.rootData().dataSourceManager();
    main.restoreFormerRuns();
    for (const DataSourceManager* subreport : main.subreportManagers()) subreport->restoreFormerRuns();
    if (checkForSavedDataChanges()) {
        clearCurrentError();
        // Updates the data set's levels here, because groups may have been added or deleted, and the failed
        // check may have ended before it took this into account.
        if (dataSets_.size() == 1 && dataSets_.front()->context().includesDetails())
            dataSets_.front()->setLevels({0, static_cast<WORD>(report().getGroupCount() + 1)});
        for (const auto& dataSet : dataSets_) prepare(*dataSet);
        for (DSDataSource* source : readingSources()) source->markOutOfDate();
    }
    for (const auto& dataSet : dataSets_) {
        const std::vector<DSDataSource*> sources = readingSources(dataSet.get());
        const auto isRead = [](const DSDataSource* source) { return source->hasSavedRecords(); };
        const auto isOfSet = [&](const DSDataSource* source) {
            return isRead(source) && source->run().analysis == &dataSet->analysis();
        };
        if (const auto read = std::ranges::find_if(sources, isRead);
            read != sources.end() && std::ranges::none_of(sources, isOfSet))
            dataSet->setAnalysis(*(*read)->run().analysis);
        for (DSDataSource* source : sources) {
            if (hasColumnsOf(*source, dataSet->analysis()) && !source->isOlderThanMainReport()) {
                source->shareAnalysis(dataSet->analysis());
            } else if (ErrorNumber error = discardStoredData(*source)) {
                return error;
            }
        }
    }
    return errors::none;
}

// --- Changes that need new data

bool DataSourceManager::hasSavedDataChanged() {
    for (const auto& dataSet : dataSets_) {
        if (!dataSet->isStale()) continue;
        prepare(*dataSet);
        if (dataSet->analysis().checkOlapColumnDimensions()) return true;
    }
    return std::ranges::any_of(subreportManagers(), &DataSourceManager::hasSavedDataChanged);
}

// --- Parameters

ErrorNumber DataSourceManager::applyReportParameters(DSReportParameters& parameters, bool requireValues) {
    report().subreports().removeIncompleteLinks();
    const ErrorNumber error = parameters.update({.requireValues = requireValues});
    if (error && !ensureCurrentError(error)->hasCode(errors::userCancelled)) return error;
    // Discards the parameter values with which stored procedures were added, because the run has copied them.
    report().discardDatabaseState();
    for (DataSourceManager* subreport : subreportManagers()) subreport->report().discardDatabaseState();
    return errors::none;
}

// Updates the parameters of all runs if the report's parameter fields have changed.
ErrorNumber DataSourceManager::updateReportParameters() {
    if (document_.isSubreport()) return errors::none;
    SharedObjectPool& pool = document_.getSharedObjectPool();
    pool.removeOrphans(document_);
    if (report().subreports().areLinksComplete() &&
        std::ranges::all_of(pool.handles(),
                            [](const auto& handle) { return handle->parameters().isComplete(false); })) {
        return errors::none;
    }
    report().subreports().removeIncompleteLinks();
    for (const auto& handle : pool.handles()) {
        if (ErrorNumber error = handle->updateParameters({})) return error;
    }
    releaseUnreachableDataSources();
    return errors::none;
}

// --- The database, before it is read

// Returns true if the report relies on the database to group its records, but the database can't.
bool DataSourceManager::refuseGroupingOnServer(const DSDataSourceBase& source) {
    if (levelRanges_.size() < 2 || source.hasSavedRecords() || canGroupOnServer(report())) return false;
    serverGroupingRefused_ = true;
    resetDataSetStates();
    return true;
}

bool DataSourceManager::needsVerifying(const DSDataSourceBase* source) const {
    const bool hasRead = source ? source->hasSavedRecords() || source->getRecordCount() > 0 : !nodes_.empty();
    if (isVerified_ || hasRead) return false;
    const ReportDatabaseSettings& settings = report().databaseSettings;
    const DBDatabaseDefinition* const database = DBDatabaseDefinition::of(report());
    const bool readsHostRows = database && std::ranges::any_of(database->getTables(), [](const auto& table) {
                                   return !table->needsConnection();
                               });
    return (settings.verifyOnEveryPrint || settings.verifyStoredProceduresOnFirstRefresh || readsHostRows ||
            (getDatabaseOptions().verifyWhenDBDriverUpgraded && report().databaseNeedsVerify)) &&
           !report().getFieldManager()->getFields(FieldKind::database).empty();
}

ErrorNumber DataSourceManager::verifyAndRetry(ErrorNumber failed, const DSDataSourceParameters& parameters,
                                              DSReportParameters* run,
                                              const std::function<ErrorNumber()>& retry) {
    // After an error, verifies the database only if a formula failed to compile, because this may find the
    // column that the formula uses. It can't solve other errors.
    const CZErrorInfoPtr reason = ensureCurrentError(failed);
    if (reason && !reason->hasCode(sourceErrors::compiling)) return setCurrentError(reason);
    if (ErrorNumber unverified = verifyDatabase(parameters, run))
        return reason && unverified != errors::userCancelled ? setCurrentError(reason) : unverified;
    const ErrorNumber error = retry();
    if (error) isVerified_ = false;
    return error;
}

ErrorNumber DataSourceManager::verifyDatabase(const DSDataSourceParameters& parameters,
                                              DSReportParameters* run) {
    // Passes the parameters, because stored procedures are described with the values for which they will be
    // called.
    DSReportParameters own(&document_);
    if (!run) own.replaceParameterSet(parameters);
    if (ErrorNumber error =
            report().resyncParameterSets(true, true, run ? run : &own, false, VerifyReason::run))
        return error;
    // The verification has included the subreports.
    isVerified_ = true;
    for (DataSourceManager* subreport : subreportManagers()) {
        subreport->isVerified_ = !subreport->report().databaseNeedsVerify;
    }
    resetDataSetStates();
    return errors::none;
}

// --- For a save

ErrorNumber DataSourceManager::prepareDataForParameters(ReportView& view, bool& ready, bool& processed,
                                                        bool processedSoFar, bool makeDataSource) {
    ready = processed = true;
    const DSDataSourceParameters* parameters = view.parameters().findParameterSet(&document_);
    // Does nothing if the view's run shows only a subreport, because it has no parameters for this document.
    if (!parameters) return errors::none;
    DSDataSourceBase* source = findDataSource(*parameters);
    if (!source || !isReadyForFile(*source)) {
        if (!makeDataSource) {
            ready = false;
            return errors::none;
        }
        if (ErrorNumber error = findDataSourceForParameters(*parameters, source)) return error;
        if (ErrorNumber error =
                checkForDataSourceChanges(source, {.parameters = &view.parameters(), .forFile = true}))
            return error;
        if (ErrorNumber error = readToEnd(*source)) return error;
    }
    if (!processedSoFar && !makeDataSource) return errors::none;
    return source->processGroupObjects(view, processed, makeDataSource);
}

bool DataSourceManager::isReadyForFile(const DSDataSourceBase& source) const {
    const DSDataSource& holder = source.recordHolder();
    return source.isDataComplete() && holder.hasHandledChanges() && !holder.isOlderThanMainReport() &&
           holder.run().analysis->rowsOrigin() == origins_.present() &&
           hasColumnsOf(holder, nodeOf(source)->dataSet->analysis());
}

ErrorNumber DataSourceManager::readToEnd(DSDataSourceBase& source) {
    const CountedPtr<DSStatusSink> sink = new DSStatusBarStatusSink(document_.isSubreport());
    if (ErrorNumber error = source.startBackgroundProcessing(sink.get())) return error;
    return source.isDataComplete() ? errors::none : setError(errors::userCancelled);
}

}  // namespace varnock
