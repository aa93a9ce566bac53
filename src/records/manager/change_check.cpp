// Before a run or a save, the data sources are brought in line with the report, its parameters and its
// database.
#include <algorithm>

#include "database/definition/database_definition.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/report/report_change.h"
#include "model/report/report_definition.h"
#include "model/settings/database_options.h"
#include "platform/text/code_page.h"
#include "records/document/data_document.h"
#include "records/document/report_view.h"
#include "records/manager/data_set.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"

namespace varnock {

namespace {

// Inner joins give the same rows in any order, and so do left ones to tables that have no other links.
bool canJoinAtAnyTime(const QELink& link, const std::vector<QELink>& links) {
    if (link.joinType == QEJoinType::inner) return true;
    if (link.joinType == QEJoinType::rightOuter || link.joinType == QEJoinType::fullOuter) return false;
    return std::ranges::all_of(links, [&](const QELink& other) {
        // A further link that touches the target table fixes the order, unless it is part of the
        // same join. With a left join from A to B, a second left link from A to B passes, but a
        // link from B to C does not. The link itself is in the list too and passes the second
        // test.
        if (other.from.table != link.to.table && other.to.table != link.to.table) return true;
        return other.from.table == link.from.table && other.joinType == link.joinType;
    });
}

}  // namespace

// Returns in `source` the one to go on with, which may be another than was passed, or null if a
// step ended it. Callers must not keep the old pointer. After an error, the records that were set
// aside are back in use.
ErrorNumber DataSourceManager::checkForDataSourceChanges(DSDataSourceBase*& source,
                                                         const ChangeCheck& check) {
    if (!source) return errors::none;
    DiagnosticsEvent event(u"Checking for data source changes");
    // A source that reads a group itself has the one around it checked on the way.
    if (const DSDataNode* node = nodeOf(*source)) takeRecordsBack(node->dataSet);
    // Observed, because new parameter values or discarded saved data may delete the source. The
    // caller's pointer is written only once, after all steps.
    ObservedPtr<DSDataSourceBase> checked = source;
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        if (ErrorNumber failed = report().upgradeOldOlapReport()) return failed;
        // Values are applied if they were just given, or if the links to subreports or the values
        // themselves are incomplete. Otherwise the source is checked with the values that it has.
        if (check.parameters && (check.parametersGiven || !report().subreports().areLinksComplete() ||
                                 !check.parameters->isComplete(check.requireValues))) {
            if (ErrorNumber failed = applyReportParameters(*check.parameters, check.requireValues))
                return failed;
        }
        if (!checked) return setError(errors::notSupported);

        // A copy, since each step may end the source. A refused grouping or a verified database calls for
        // another check.
        const DSDataSourceParameters parameters = checked->parameters();
        ErrorNumber failed = checkOnce(checked, parameters, check);
        if (!failed && refuseGroupingOnServer(*checked.get())) failed = checkOnce(checked, parameters, check);
        // A failure doesn't end the check here, as verifying may mend it. `verifyAndRetry` sorts
        // out which failures are worth a second attempt.
        if (!checked || !needsVerifying(checked.get())) return failed;
        return verifyAndRetry(failed, parameters, check.parameters, [&] {
            // The verification may change the parameter fields. The copy follows them because
            // `checkOnce` looks for a source by it if the old one is gone, and a source that is
            // still there must match it.
            DSDataSourceParameters followed = parameters;
            followed.followParameterFields(check.parameters);
            if (checked) checked->followParameterFields(check.parameters);
            return checkOnce(checked, followed, check);
        });
    });
    // Done for a failed check as well, so that the caller isn't left with a pointer to a deleted
    // source.
    source = checked.get();
    if (!error) return errors::none;
    // Held before the records are taken back and set again afterwards, so that the caller sees why
    // the check failed and not an error from the cleaning up.
    const CZErrorInfoPtr reason = ensureCurrentError(error);
    takeAllRecordsBack();
    return setCurrentError(reason);
}

// One pass of the check, which may run up to three times: at first, after a refused grouping and
// after a verification. The level ranges must be settled before a source is looked up, since each
// data set belongs to one range.
ErrorNumber DataSourceManager::checkOnce(ObservedPtr<DSDataSourceBase>& source,
                                         const DSDataSourceParameters& parameters, const ChangeCheck& check) {
    if (ErrorNumber error = updateAllLevelRanges()) return error;
    if (hasSavedDataChanged()) discardAllSavedData(true);
    compareWithSavedState();
    // `compareWithSavedState` may have notified the report of a change, so the ranges are worked
    // out again.
    if (ErrorNumber error = updateLevelRanges()) return error;
    // The steps above can end the source, for instance by discarding the saved data. The
    // parameters then lead to its successor.
    if (!source) {
        DSDataSourceBase* found = nullptr;
        if (ErrorNumber error = findDataSourceForParameters(parameters, found)) return error;
        source = found;
    }
    DSDataSet& dataSet = *nodeOf(*source.get())->dataSet;
    if (ErrorNumber error = checkDataSourceChanges(dataSet)) return error;
    // Only now are the formulas compiled, and their times known.
    if (ErrorNumber error = check.whileLoading ? errors::none : report().checkReport()) return error;
    return source->recordHolder().handleReportChanges(dataSet.analysis());
}

// The check for a save covers all sources instead of one. It neither compiles the report nor
// verifies the database, and without any source it ends once the parameters are up to date.
ErrorNumber DataSourceManager::checkForSavedDataChanges() {
    DiagnosticsEvent event(u"Checking for saved data changes");
    if (!document_.reportDefinition()) return errors::none;
    if (ErrorNumber error = report().upgradeOldOlapReport()) return error;
    if (ErrorNumber error = updateReportParameters()) return error;
    if (nodes_.empty()) return errors::none;
    takeRecordsBack();
    if (ErrorNumber error = updateAllLevelRanges()) return error;
    compareWithSavedState();
    if (ErrorNumber error = updateLevelRanges()) return error;
    // Handling the changes of one source may delete others. The list therefore observes them, and
    // those that are gone are skipped.
    for (const auto& source : observeAllSources()) {
        if (!source) continue;
        DSDataSet& dataSet = *nodeOf(*source.get())->dataSet;
        if (ErrorNumber error = checkDataSourceChanges(dataSet)) return error;
        if (ErrorNumber error = source->recordHolder().handleReportChanges(dataSet.analysis())) return error;
    }
    return errors::none;
}

ErrorNumber DataSourceManager::updateAllLevelRanges() {
    if (ErrorNumber error = updateLevelRanges()) return error;
    for (DataSourceManager* subreport : subreportManagers()) {
        if (ErrorNumber error = subreport->updateLevelRanges()) return error;
    }
    return errors::none;
}

// The sources only take note. Each handles the changes when it is checked itself: a linked subreport has
// many, of which a run may need few.
ErrorNumber DataSourceManager::checkDataSourceChanges(DSDataSet& dataSet) {
    // The set is prepared before it is asked whether it is stale. Once it no longer is, the
    // changes have been noted by all its sources: of 1000 sources on one set, the first to be
    // checked passes them to all, and the other 999 checks end here.
    prepare(dataSet);
    if (!dataSet.isStale()) return errors::none;
    ReportChangeSet changes;
    if (ErrorNumber error = dataSet.analyse(changes)) return error;
    const CountedPtr<FirstPassAnalysisObject> former = dataSet.takeFormerAnalysis();
    for (const auto& [handle, node] : nodes_) {
        if (node.dataSet == &dataSet) node.source->recordHolder().noteReportChanges(changes, former);
    }
    return errors::none;
}

// --- Records that a run was to replace

std::vector<DSDataSource*> DataSourceManager::readingSourcesOf(const DSDataSet& dataSet) const {
    std::vector<DSDataSource*> sources;
    for (const auto& [handle, node] : nodes_) {
        if (node.dataSet == &dataSet && node.source->getKind() == DSDataSourceBase::Kind::reading)
            sources.push_back(&node.source->recordHolder());
    }
    return sources;
}

// Without `only`, the records of all sets are asked for. During a search nothing is taken back;
// `endSearch` makes up for it.
void DataSourceManager::takeRecordsBack(const DSDataSet* only) {
    if (isSearching_) return;
    // Each instance of a subreport comes by here, and thousands may wait.
    const DSDataSet* inUse = nullptr;
    // The index moves on only past entries that stay, as erasing shifts the next one into place.
    // If the first entry belongs to another set than `only` and the second one's node is gone, the
    // first stays and the second is erased.
    for (std::size_t index = 0; index < setAside_.size();) {
        const auto node = nodes_.find(setAside_[index]);
        const bool isAside = node != nodes_.end() && node->second.source->recordHolder().hasFormerRun();
        const bool isAskedFor = isAside && (!only || only == node->second.dataSet);
        if (isAside && !(isAskedFor && takeRecordsBack(node->second, inUse))) {
            ++index;
        } else {
            // Not before: memory may run out meanwhile.
            setAside_.erase(setAside_.begin() + static_cast<std::ptrdiff_t>(index));
        }
    }
}

// Returns whether the records are back. `inUse` remembers the set that was last found to be in
// use, so that its other sources needn't search all nodes again.
bool DataSourceManager::takeRecordsBack(DSDataNode& node, const DSDataSet*& inUse) {
    DSDataSource& source = node.source->recordHolder();
    DSDataSet& dataSet = *node.dataSet;
    const RecordRun* waiting = source.waitingRun();
    if (!waiting) return false;
    const CountedPtr<FirstPassAnalysisObject> analysis = waiting->analysis;
    // A waiting run without an analysis of its own fits the current one of the set, so this source
    // can go back alone.
    if (!analysis) {
        source.takeRecordsBack(dataSet.analysis());
        return true;
    }
    // All sources of the set share one analysis: where others have read since, it must stay.
    if (inUse == &dataSet) return false;
    const bool haveOthersRead = std::ranges::any_of(nodes_, [&](const auto& each) {
        return each.second.dataSet == &dataSet && each.second.source->recordHolder().hasRecordsOfItsOwn();
    });
    if (haveOthersRead) {
        inUse = &dataSet;
        return false;
    }
    // The analysis is replaced first, and then all reading sources of the set go back together. A
    // source left behind would be paired with an analysis that its records weren't made for.
    dataSet.bringBack(*analysis);
    for (DSDataSource* each : readingSourcesOf(dataSet)) each->takeRecordsBack(*analysis);
    return true;
}

void DataSourceManager::takeAllRecordsBack() {
    if (isSearching_) return;
    takeRecordsBack();
    // What remains are sets where no source has records of its own, but one still names an
    // analysis for its records. The first one found decides for the whole set, because its sources
    // share one analysis.
    for (const auto& dataSet : dataSets_) {
        const std::vector<DSDataSource*> sources = readingSourcesOf(*dataSet);
        if (std::ranges::any_of(sources, &DSDataSource::hasRecordsOfItsOwn)) continue;
        const auto unread = std::ranges::find_if(sources, &DSDataSource::analysisOfRecords);
        if (unread == sources.end()) continue;
        const CountedPtr<FirstPassAnalysisObject> analysis = (*unread)->analysisOfRecords();
        dataSet->bringBack(*analysis);
        for (DSDataSource* each : sources) each->takeRecordsBack(*analysis);
    }
}

void DataSourceManager::endSearch() {
    // Must come first, since `takeAllRecordsBack` does nothing during a search.
    isSearching_ = false;
    takeAllRecordsBack();
}

void DataSourceManager::beginRefresh() {
    // Asked before the next line changes `rowsOrigin_`, with which the data sets are compared.
    const bool hadCurrentRows = hasCurrentRows();
    // With 3 as the current origin and 5 as the last one given, the new origin is 6, and
    // `undoRefresh` can return to 3. Counting on from the last one keeps a number from standing
    // for two different readings.
    formerRowsOrigin_ = std::exchange(rowsOrigin_, ++lastRowsOrigin_);
    if (hadCurrentRows) notePlaceOfRecords(describePlaces());
    isVerified_ = serverGroupingRefused_ = changed_ = false;
    resetDataSetStates();
}

// Goes back to the origin that `beginRefresh` kept, so it must follow that call. The states are
// reset last, so that the next check compares the report with the records that are back.
void DataSourceManager::undoRefresh() {
    rowsOrigin_ = formerRowsOrigin_;
    takeAllRecordsBack();
    resetDataSetStates();
}

// The text serves only to be compared with another one from here. It is empty if the report has no
// database.
CString DataSourceManager::describePlaces() const {
    CString places;
    const DBDatabaseDefinition* database = DBDatabaseDefinition::of(report());
    if (!database) return places;
    for (WORD index = 0; index < database->getTableCount(); ++index) {
        RDReportDefinition::TableLocation place;
        report().getTableLocation(index, place);
        // The line break keeps neighbouring parts apart: "ab" and "c" must not give the same text
        // as "a" and "bc".
        for (const CString& part : {place.location, place.subLocation, place.connectText})
            places += part + u'\n';
    }
    const auto numberText = [](auto value) {
        return fromUtf8(std::to_string(static_cast<LONG>(value))) + u'\n';
    };
    std::vector<CString> links;
    for (const QELink& link : database->links.all()) {
        // By their places, since tables may get other names meanwhile.
        CString text = numberText(link.comparison) + numberText(link.joinType);
        for (const QEColumn* end : {&link.from, &link.to})
            text += numberText(database->findTableIndex(end->table)) + end->field.name + u'\n';
        links.push_back(std::move(text));
    }
    // If the order of the links doesn't matter, they are sorted, so that reordering them doesn't
    // count as a move. A single link that depends on the order keeps them all as they are.
    if (std::ranges::all_of(database->links.all(), [&](const QELink& link) {
            return canJoinAtAnyTime(link, database->links.all());
        })) {
        std::ranges::sort(links);
    }
    for (const CString& link : links) places += link;
    return places;
}

bool DataSourceManager::hasCurrentRows() const {
    // Also true if there are no data sets.
    return std::ranges::all_of(
        dataSets_, [this](const auto& dataSet) { return dataSet->analysis().rowsOrigin() == rowsOrigin_; });
}

// Must be paired with `endTableChange`. The places of the records are noted only if the rows are
// current, so over several changes in a row they remain those that the records were read from.
void DataSourceManager::beginTableChange() {
    formerPlaces_ = describePlaces();
    if (hasCurrentRows()) notePlaceOfRecords(formerPlaces_);
}

void DataSourceManager::notePlaceOfRecords(const CString& places) {
    originOfRecords_ = rowsOrigin_;
    placesOfRecords_ = places;
    haveTablesMoved_ = false;
}

void DataSourceManager::endTableChange() {
    const CString places = describePlaces();
    haveTablesMoved_ = places != placesOfRecords_;
    // Who gives a table the place that it has wants it read.
    const bool isBack = !haveTablesMoved_ && places != formerPlaces_;
    // Say the records have origin 4 and come from place A. Moving the table to B gives origin 5,
    // and moving it back to A gives 4 again, so that the records are current once more. Setting A
    // while it is already A gives a new origin, and the table is read again.
    rowsOrigin_ = isBack ? originOfRecords_ : ++lastRowsOrigin_;
    isVerified_ = serverGroupingRefused_ = changed_ = false;
    resetDataSetStates();
}

void DataSourceManager::markOutOfDate() {
    takeRecordsBack();
    // Groups may have come or gone, which the failed check hasn't found out.
    if (dataSets_.size() == 1 && dataSets_.front()->context().includesDetails())
        dataSets_.front()->setLevels({0, static_cast<WORD>(report().getGroupCount() + 1)});
    for (const auto& dataSet : dataSets_) {
        prepare(*dataSet);
        // The former analysis is put back before the sources are marked, because they are marked
        // against the analysis that the set then has.
        if (const CountedPtr<FirstPassAnalysisObject> former = dataSet->takeFormerAnalysis())
            dataSet->bringBack(*former);
        for (DSDataSource* source : readingSourcesOf(*dataSet)) source->markOutOfDate(dataSet->analysis());
    }
}

// --- The report against what its data was made for

bool DataSourceManager::hasSavedDataChanged() {
    for (const auto& dataSet : dataSets_) {
        if (!dataSet->isStale()) continue;
        prepare(*dataSet);
        if (dataSet->analysis().checkOlapColumnDimensions()) return true;
    }
    return std::ranges::any_of(subreportManagers(), &DataSourceManager::hasSavedDataChanged);
}

// Whether this report or one of its subreports selects other records now.
bool DataSourceManager::hasRecordLayoutChanged() {
    // Unlike `hasSavedDataChanged`, this goes on after the first change, so that the selection is
    // compared for each data set, in the subreports too.
    bool changed = false;
    for (const auto& dataSet : dataSets_) {
        prepare(*dataSet);
        if (dataSet->compareRecordSelection()) changed = true;
    }
    for (DataSourceManager* subreport : subreportManagers()) {
        if (subreport->hasRecordLayoutChanged()) changed = true;
    }
    return changed;
}

// Saved records are selected again. Each source finds out whether its own have all that the selection asks
// about.
void DataSourceManager::compareWithSavedState() {
    if (!hasRecordLayoutChanged()) return;
    document_.rootReport().notifyChange(nullptr, static_cast<DWORD>(ReportChange::alerts), nullptr);
}

// --- Parameters

ErrorNumber DataSourceManager::applyReportParameters(DSReportParameters& parameters, bool requireValues) {
    report().subreports().removeIncompleteLinks();
    const ErrorNumber error = parameters.update({.requireValues = requireValues});
    // If the user cancels, the run still goes on to `syncParameters`. Any other error ends it
    // here.
    if (error && !ensureCurrentError(error)->hasCode(errors::userCancelled)) return error;
    if (ErrorNumber failed = syncParameters(&parameters)) return failed;
    // The run has taken over the values with which the tables were added.
    report().discardDatabaseState();
    for (DataSourceManager* subreport : subreportManagers()) subreport->report().discardDatabaseState();
    return errors::none;
}

// Those of all runs, where the report's parameter fields have changed.
ErrorNumber DataSourceManager::updateReportParameters() {
    if (document_.isSubreport()) return errors::none;
    SharedObjectPool& pool = document_.getSharedObjectPool();
    // Orphans go first, or their incomplete values would call for an update that no document
    // needs.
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
    if (ErrorNumber error = syncParameters(nullptr)) return error;
    // With other values, some sources may no longer belong to any run. Callers must look at
    // `nodes_` only after this.
    releaseUnreachableDataSources();
    return errors::none;
}

// --- The database, when it is about to be read

// True when the database can't group after all, so that the ranges change.
bool DataSourceManager::refuseGroupingOnServer(const DSDataSourceBase& source) {
    // With a single range there is no grouping to refuse, and saved records don't need the
    // database.
    if (levelRanges_.size() < 2 || source.hasSavedRecords(true) || canGroupOnServer(report())) return false;
    // Stays set until `beginRefresh` or `endTableChange` clears it, so the repeated check works
    // out its ranges without the server.
    serverGroupingRefused_ = true;
    resetDataSetStates();
    return true;
}

bool DataSourceManager::needsVerifying(const DSDataSourceBase* source) const {
    // Verifying comes only before the first reading. If the source is gone, any node at all counts
    // as having read.
    const bool hasRead =
        source ? source->hasSavedRecords(true) || source->getRecordCount() > 0 : !nodes_.empty();
    if (isVerified_ || hasRead) return false;
    const ReportDatabaseSettings& settings = report().databaseSettings;
    // One of the three settings is enough, but a report without database fields isn't verified in
    // any case.
    return (settings.verifyOnEveryPrint || settings.verifyStoredProceduresOnFirstRefresh ||
            (getDatabaseOptions().verifyWhenDBDriverUpgraded && report().databaseNeedsVerify)) &&
           !report().getFieldManager()->getFields(FieldKind::database).empty();
}

ErrorNumber DataSourceManager::verifyAndRetry(ErrorNumber failed, const DSDataSourceParameters& parameters,
                                              DSReportParameters* run,
                                              const std::function<ErrorNumber()>& retry) {
    // Verifying may find the column that a formula names. It mends no other failure.
    const CZErrorInfoPtr reason = ensureCurrentError(failed);
    if (reason && !reason->hasCode(sourceErrors::compiling)) return setCurrentError(reason);
    if (ErrorNumber unverified = verifyDatabase(parameters, run))
        return reason ? setCurrentError(reason) : unverified;
    const ErrorNumber error = retry();
    // Cleared so that the next check verifies again.
    if (error) isVerified_ = false;
    return error;
}

ErrorNumber DataSourceManager::verifyDatabase(const DSDataSourceParameters& parameters,
                                              DSReportParameters* run) {
    // Stored procedures are described with the values that they will be called with.
    DSReportParameters own(&document_);
    if (!run) own.replaceParameterSet(parameters);
    const ErrorNumber error =
        report().resyncParameterSets(true, true, run ? run : &own, false, VerifyReason::run);
    // A cancelled verification counts as done, so the checks that follow don't start it again.
    if (error && error != errors::userCancelled) return error;
    // The verification went through the subreports too.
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
    // The view's run is that of a subreport alone.
    if (!parameters) return errors::none;
    DSDataSourceBase* source = findDataSource(*parameters);
    if (!source || !source->isDataComplete()) {
        if (!makeDataSource) {
            ready = false;
            return errors::none;
        }
        if (ErrorNumber error = findDataSourceForParameters(*parameters, source)) return error;
        if (ErrorNumber error = checkForDataSourceChanges(source, {.parameters = &view.parameters()}))
            return error;
        if (ErrorNumber error = readWithoutAsking(*source)) return error;
    }
    // Here too `processed` stays true without the groups having been looked at.
    if (!processedSoFar && !makeDataSource) return errors::none;
    return source->processGroupObjects(view, processed, makeDataSource);
}

ErrorNumber DataSourceManager::readWithoutAsking(DSDataSourceBase& source) {
    source.setAskUseDataReadSoFar(false);
    const CountedPtr<DSStatusSink> sink = new DSStatusBarStatusSink(document_.isSubreport());
    if (ErrorNumber error = source.startBackgroundProcessing(sink.get())) return error;
    // Reading can end without an error and still be partial. Only a complete reading counts, and
    // the rest is reported as cancelled, so that a save doesn't take part of the records for all.
    const bool isWhole = source.isDataComplete() && !source.isCancelled() && !source.getUseDataReadSoFar();
    return isWhole ? errors::none : setError(errors::userCancelled);
}

}  // namespace varnock
