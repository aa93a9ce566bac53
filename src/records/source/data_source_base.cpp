#include "records/source/data_source_base.h"

#include <algorithm>
#include <atomic>

#include "database/definition/database_definition.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "foundation/errors/error_chain.h"
#include "model/objects/subreport_links.h"
#include "model/objects/subreport_object.h"
#include "model/report/report_definition.h"
#include "model/settings/database_options.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

std::atomic<DWORD> lastSourceHandle = 0;

DBDatabaseDefinition* databaseOfDocument(const RDReportDocument& document) {
    return document.reportDefinition() ? DBDatabaseDefinition::of(*document.reportDefinition()) : nullptr;
}

// Whether the field's value depends only on the record, and not, for instance, on a changed formula or the
// current time.
bool isValueOfRecord(const RDFieldDefinition* field, bool areFormulasSame) {
    const auto* formula = objectCast<RDFormulaFieldDefinition>(field);
    if (!formula) {
        return objectCast<RDDatabaseFieldDefinition>(field) ||
               objectCast<RDSQLExpressionFieldDefinition>(field);
    }
    return areFormulasSame && formula->isConstantFormula() && !formula->facts().usesPageTimeSpecials &&
           !formula->facts().usesCurrentDateTime;
}

// Whether the two parameter sets differ only in values that the subreport's links take from the main report's
// records.
bool servesOtherRecord(const RDSubreportObject& subreport, const DSDataSourceParameters& one,
                       const DSDataSourceParameters& other, bool areFormulasSame) {
    return one.hasValuesOf(other, [&](WORD parameter) {
        const auto* link = subreport.links() ? subreport.links()->findLink(parameter) : nullptr;
        return link && isValueOfRecord(link->mainField(), areFormulasSame);
    });
}

}  // namespace

DSDataSourceBase::DSDataSourceBase(DataDocument& document, const DSDataSourceParameters& parameters)
    : document_(document), parameters_(parameters), handle_(++lastSourceHandle) {}

DSDataSourceBase::~DSDataSourceBase() {
    releaseSubreportDataSources(false);
}

DataSourceManager& DSDataSourceBase::getDataSourceManager() const noexcept {
    return document_.dataSourceManager();
}

void DSDataSourceBase::releaseUse() {
    if (--useCount_ == 0 && holdCount_ == 0) getDataSourceManager().removeDataSource(*this);
}

// --- Parameters

void DSDataSourceBase::setParameters(const DSDataSourceParameters& parameters) {
    parameters_ = parameters;
    parametersChanged();
}

bool DSDataSourceBase::serves(const DSDataSourceParameters& run) {
    if (!parameters_.serves(run)) return false;
    copyMissingValues(run);
    return true;
}

void DSDataSourceBase::copyMissingValues(const DSDataSourceParameters& run) {
    if (parameters_.copyMissingValues(run)) parametersChanged();
}

void DSDataSourceBase::parametersChanged() {
    getDataSourceManager().followParametersOf(*this);
    if (getKind() != Kind::reading) return;
    recordHolder().noteChanges(otherFormulaValues | ReportChangeSet{DataChange::selectionValues});
}

// --- Answered by the source that stores the records

DSReportContext& DSDataSourceBase::reportContext() const noexcept {
    return *recordHolder().context_;
}

FirstPassAnalysisObject* DSDataSourceBase::firstPassAnalysis() const noexcept {
    return recordHolder().run_.analysis.get();
}

DWORD DSDataSourceBase::getRecordCount() const {
    const DSDataSource& holder = recordHolder();
    return std::max(holder.getSavedRecordCount(), holder.counts_.read);
}

bool DSDataSourceBase::isFirstPassComplete() const {
    const DSDataSource& holder = recordHolder();
    return holder.firstPassFinished_ && holder.run_.valid.savedRecords && holder.run_.valid.formulas &&
           holder.run_.valid.sort && holder.run_.valid.totaller;
}

bool DSDataSourceBase::isDataComplete() const {
    return recordHolder().run_.valid.all();
}

bool DSDataSourceBase::hasSavedRecords() const {
    const RecordRun& run = recordHolder().run_;
    return run.valid.savedRecords || run.previousRecords;
}

bool DSDataSourceBase::isTwoPassesNeeded() const {
    return recordHolder().twoPassesNeeded_;
}

LONG DSDataSourceBase::getDataDate() const {
    return recordHolder().run_.dataDate;
}

LONG DSDataSourceBase::getDataTime() const {
    return recordHolder().run_.dataTime;
}

ErrorNumber DSDataSourceBase::startBackgroundProcessing(DSStatusSink* sink, std::optional<DWORD> stopCount) {
    return recordHolder().readAll(sink, getKind() == Kind::reading ? stopCount : std::nullopt);
}

ErrorNumber DSDataSourceBase::continueFirstPass(bool& done, const bool* stopFlag) {
    return recordHolder().readSlice(done, stopFlag);
}

void DSDataSourceBase::invalidate() {
    recordHolder().forgetData();
}

void DSDataSourceBase::setStatusSink(DSStatusSink* sink) {
    recordHolder().sink_ = sink;
}

void DSDataSourceBase::releaseMemory() {
    recordHolder().dropCaches();
}

void DSDataSourceBase::closeIdleConnections() {
    if (!getDatabaseOptions().closeConnectionAfterFirstPass) return;
    std::vector<DataDocument*> documents = document_.rootData().subreportDocuments();
    documents.push_back(&document_.rootData());
    for (const DataDocument* each : documents) {
        if (DBDatabaseDefinition* database = databaseOfDocument(*each)) database->closeIdleConnections(true);
    }
}

ErrorNumber DSDataSourceBase::collectSqlStatements(std::vector<CString>& statements, bool& holdSelection) {
    return recordHolder().describeQuery(statements, holdSelection);
}

ErrorNumber DSDataSourceBase::getSqlQueryText(CString& text, bool& holdsSelection) {
    text.clear();
    std::vector<CString> statements;
    if (ErrorNumber error = collectSqlStatements(statements, holdsSelection)) return error;
    if (!statements.empty()) text = statements.front();
    return errors::none;
}

// --- Stopping

bool DSDataSourceBase::poll(bool force) {
    return recordHolder().pollHost(force);
}

bool DSDataSourceBase::isHalted() const {
    return recordHolder().control_.halted;
}

// --- Subreports

void DSDataSourceBase::addLinkedDataSource(DSDataSourceBase& source) {
    const auto [entry, isNew] = links_.try_emplace(source.handle());
    const DSDataSource* const shown = recordHolder().sourceOfRecords();
    source.recordHolder().followMainReport(shown ? *shown : recordHolder());
    entry->second.generation = generation_;
    entry->second.reading = recordHolder().run().reading;
    entry->second.formulaChanges = recordHolder().formulaChanges_;
    if (!isNew) return;
    entry->second.source.set(&source);
    entry->second.source.whenEnded([this](DSDataSourceBase& ended) { links_.erase(ended.handle()); });
}

std::vector<DSDataSourceBase*> DSDataSourceBase::linkedDataSources() const {
    std::vector<DSDataSourceBase*> linked;
    for (const auto& [handle, link] : links_) linked.push_back(link.source.get());
    return linked;
}

void DSDataSourceBase::releaseSubreportDataSources(bool staleOnly, const DataDocument* document) {
    // Releases all links without allocating memory, because destructors call this function.
    while (!staleOnly && !document && !links_.empty()) links_.extract(links_.begin());
    if (staleOnly && getKind() == Kind::reading) {
        recordHolder().dropFormerRun();
        for (const auto& [handle, link] : links_) link.source->recordHolder().dropFormerRun();
    }
    // Keeps all subreports if the selection leaves out records, because these records may be shown again.
    if (staleOnly && recordHolder().leavesRecordsOut()) return;
    std::map<const DataDocument*, const DSDataSourceBase*> shown;
    for (const auto& [handle, link] : links_) {
        if (link.generation == generation_) shown.try_emplace(&link.source->document(), link.source.get());
    }
    // A stale source may be shown again, for instance if its subreport is only hidden. So it is released only
    // once a newer source has replaced it.
    const auto isReplaced = [&](const Link& link) {
        const DataDocument& subreport = link.source->document();
        const RDSubreportObject* object = document_.reportDefinition()->subreports().find(&subreport);
        if (!object || object->isOnDemandSubreport()) return true;
        const auto present = shown.find(&subreport);
        return present != shown.end() &&
               (link.reading != recordHolder().run().reading ||
                !servesOtherRecord(*object, link.source->parameters(), present->second->parameters(),
                                   link.formulaChanges == recordHolder().formulaChanges_));
    };
    // Collects the handles first, because releasing one source may delete others and remove their links.
    std::vector<DWORD> handles;
    for (const auto& [handle, link] : links_) {
        if ((!document || &link.source->document() == document) &&
            (!staleOnly || (link.generation < generation_ && isReplaced(link)))) {
            handles.push_back(handle);
        }
    }
    for (const DWORD handle : handles) links_.extract(handle);
}

DWORD DSDataSourceBase::startGeneration() {
    return generation_ = document_.getNextGeneration();
}

void DSDataSourceBase::renewLinkedSources() {
    for (auto& [handle, link] : links_) link.generation = generation_;
}

void DSDataSourceBase::renewObjectInstances() {
    getDataSourceManager().restampObjectData(*this);
}

void DSDataSourceBase::releaseObjectInstances(bool staleOnly) {
    if (getKind() == Kind::drillDown && !staleOnly) {
        getDataSourceManager().moveObjectData(*this, recordHolder());
    } else {
        getDataSourceManager().dropObjectData(*this, staleOnly);
    }
}

// --- Alerts

void DSDataSourceBase::addAlertInstance(RDReportAlert& alert, DWORD count) {
    const auto found =
        std::ranges::find_if(alertInstances_, [&](const auto& each) { return each.alert == &alert; });
    if (found == alertInstances_.end()) {
        alertInstances_.push_back({&alert, count});
    } else {
        found->count += count;
    }
}

bool DSDataSourceBase::containsAlertInstance(const RDReportAlert& alert, bool includeLinked) const {
    return getAlertInstanceCount(alert, includeLinked) > 0;
}

DWORD DSDataSourceBase::getAlertInstanceCount(const RDReportAlert& alert, bool includeLinked) const {
    for (const AlertInstance& instance : alertInstances_) {
        if (instance.alert == &alert) return instance.count;
    }
    DWORD count = 0;
    if (includeLinked) {
        for (const auto& [handle, link] : links_) {
            // Skips subreports that the latest run didn't show.
            if (link.generation == generation_) count += link.source->getAlertInstanceCount(alert, true);
        }
    }
    return count;
}

}  // namespace varnock
