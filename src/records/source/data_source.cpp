#include "records/source/data_source.h"

#include "database/definition/database_definition.h"
#include "database/queries/query_builder.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/summary_field.h"
#include "formula/environment/formula_interface.h"
#include "foundation/errors/error_chain.h"
#include "foundation/logs/diagnostics_log.h"
#include "model/changes/change_records.h"
#include "model/data/saved_record_file.h"
#include "model/report/report_definition.h"
#include "records/document/data_document.h"
#include "records/manager/data_source_manager.h"
#include "records/source/cancel_polling.h"
#include "records/source/source_errors.h"
#include "rows/parameters/prompting_value.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

namespace {

// Tells the document's views that groups of a source were dropped or renamed.
constexpr DWORD totalsChangedHint = 1048;

}  // namespace

DSDataSource::DSDataSource(DataDocument& document, DSReportContext& context,
                           const DSDataSourceParameters& parameters)
    : DSDataSourceBase(document, parameters),
      context_(&context),
      totallerStream_(context, u"TotallerStream"),
      constantsStream_(context, u"ConstantRecordsStream"),
      variables_(new FLFormulaVariableSet),
      currentRecord_(new DSRecordValueCache(this, run_.layout)),
      totalledRecord_(new DSRecordValueCache(this, run_.layout)),
      cursor_(*this) {
    cursor_.setCurrentRecord(currentRecord_.get());
    if (!document.isSubreport()) return;
    // Checks that the source still exists, because snapshots of the variables copy this function and may
    // outlive the source.
    variables_->setParentSource([self = ObservedPtr<DSDataSource>(this)]() -> FLFormulaVariableSet* {
        return self && self->mainSource_ ? self->mainSource_->variables_.get() : nullptr;
    });
}

DSDataSource::~DSDataSource() {
    reader_.reset();
    connectFormulaInterface(false);
}

DSDataSourceBase& DSDataSource::getDrillDownRoot() const noexcept {
    return root_ ? *root_ : recordHolder();
}

void DSDataSource::showRecordsOf(DSDataSource& root) {
    root_.set(&root);
    root_.whenEnded([this](DSDataSourceBase&) { getDataSourceManager().removeDataSource(*this); });
}

DBDatabaseDefinition* DSDataSource::database() const {
    return DBDatabaseDefinition::of(context_->report());
}

void DSDataSource::dropCaches() {
    if (isBusy() || reader_) return;
    if (totaller_) totaller_->releaseBuffers();
    run_.view->freeBatchCaches();
    if (run_.records) run_.records->clearBatchCaches();
    currentRecord_->releaseRecord();
    totalledRecord_->releaseRecord();
}

// --- The values of records

void DSDataSource::adoptRecord(DSRecordValueCache& record) {
    record.setSupplier(this);
    if (&record.layout() != run_.layout.get()) record.setLayout(run_.layout);
}

ErrorNumber DSDataSource::loadImages(DSRecordValueCache& record) {
    // Fails if the record still has the layout from before a change of the report.
    if (&record.layout() != run_.layout.get())
        return setError(sourceErrors::fetchingRecord, errors::notSupported);
    if (record.viewPosition == DSRecordValueCache::noRecord) return errors::none;
    const ErrorNumber error = run_.view->readRecord(record.viewPosition, record);
    return error ? setError(sourceErrors::fetchingRecord, error) : errors::none;
}

ErrorNumber DSDataSource::loadLongValue(DSRecordValueCache& record, const FieldSlot& slot) {
    if (reader_ && &record == currentRecord_.get()) return reader_->readMemos(record);
    return run_.records ? run_.records->loadLongValue(record, slot) : errors::none;
}

// Loads all summaries of the group at once; the cursor reuses them until the group ends.
ErrorNumber DSDataSource::computeSummary(DSRecordValueCache& record, const FieldSlot& summary) {
    const LONG level = static_cast<const RDSummaryFieldDefinition*>(summary.field.get())->getGroupLevel();
    const bool isInGroup = record.isAtEnd() || record.viewPosition != DSRecordValueCache::noRecord;
    if (level < 0 || !isInGroup || !getTotaller()) return errors::none;
    std::optional<TotallerGroup> group;
    const WORD groupLevel = std::min(static_cast<WORD>(level), totaller_->info().getGroupCount());
    if (ErrorNumber error = totaller_->getGroupAt(groupLevel, record.viewPosition, group, false))
        return error;
    return group ? group->loadValues(record) : errors::none;
}

ErrorNumber DSDataSource::findFirstOfGroup(const DSRecordValueCache& record, WORD level,
                                           CountedPtr<DSRecordValueCache>& first) {
    if (record.viewPosition == DSRecordValueCache::noRecord || !getTotaller()) return errors::none;
    std::optional<TotallerGroup> group;
    if (ErrorNumber error = totaller_->getGroupAt(level, record.viewPosition, group, false)) return error;
    if (!group || group->isOthersGroup() || group->key() == record.viewPosition) return errors::none;
    // Doesn't reuse a buffer in use: one group name formula may ask for another group's name.
    if (!firstOfGroup_ || firstOfGroup_->isShared()) firstOfGroup_ = new DSRecordValueCache;
    firstOfGroup_->releaseRecord();
    adoptRecord(*firstOfGroup_);
    firstOfGroup_->viewPosition = group->key();
    first = firstOfGroup_;
    return errors::none;
}

ErrorNumber DSDataSource::evaluateOnRecord(DSRecordValueCache& record,
                                           RDFormulaFieldDefinitionBase& formula) {
    const CursorOn on(cursor_, record);
    return formula.evaluate(&cursor_);
}

// --- The totaller

ErrorNumber DSDataSource::readTotalledRecord(DWORD recordNumber, DSRecordValueCache*& record) {
    if (ErrorNumber error = loadSavedData()) return error;
    record = totalledRecord_.get();
    record->releaseRecord();
    adoptRecord(*record);
    record->viewPosition = recordNumber;
    return loadImages(*record);
}

DSTotaller* DSDataSource::getTotaller() {
    // Doesn't load twice: the progress sink may call this function while the totals are being loaded.
    if (!totaller_ && run_.valid.totaller && !isLoadingTotaller_) loadTotaller(sink_.get());
    return totaller_.get();
}

// Loads the saved totals. If they can't be read, marks them as invalid, so that they are computed again.
void DSDataSource::loadTotaller(DSStatusSink* sink) {
    const CancelPollingOff quiet(document().rootReport());
    isLoadingTotaller_ = true;
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        CountedPtr<DSTotallerInfo> info;
        CZFileBase* file = nullptr;
        if (ErrorNumber failed = run_.analysis->getSharedTotallerInfo(info)) return failed;
        if (ErrorNumber failed = totallerStream_.openForReading(file)) return failed;
        const SideStream::Place& place = totallerStream_.place();
        return DSTotaller::load(*file, {place.offset, place.length},
                                {.isImploded = totallerIsImploded_, .hasUnicodeTexts = totallerUnicode_},
                                *info, *this, totaller_, sink);
    });
    isLoadingTotaller_ = false;
    if (error || !totaller_) invalidateTotaller();
}

ErrorNumber DSDataSource::createTotaller() {
    CountedPtr<DSTotallerInfo> info;
    std::vector<ExternalSummaries> outerTotals;
    ErrorNumber error = run_.analysis->getSharedTotallerInfo(info);
    if (!error && isDrillDownRoot())
        error = getDataSourceManager().takeSummariesFromParent(*this, outerTotals);
    if (error) return setError(sourceErrors::makingTotaller, error);
    totallerTakesSortedInput_ = run_.isPreSorted || !twoPassesNeeded_;
    TotalsHost& host = *this;
    totaller_ = std::make_unique<DSTotaller>(*info, host, totallerTakesSortedInput_, std::move(outerTotals));
    totallerUnicode_ = true;
    totallerIsImploded_ = false;
    ++totalsVersion_;
    return errors::none;
}

void DSDataSource::resetTotaller() {
    if (totaller_) totaller_->dropNameTables();
    announceTotalsChange();
}

void DSDataSource::announceTotalsChange() {
    RDReportChangeData change(document());
    document().notifyChange(nullptr, totalsChangedHint, &change);
}

// --- The query

std::vector<const DSPromptingVarValue*> DSDataSource::getParameterValues() const {
    std::vector<const DSPromptingVarValue*> values;
    for (const auto& value : parameters().values()) values.push_back(value.get());
    return values;
}

ErrorNumber DSDataSource::compileWithValues(RDFormulaFieldDefinition& formula) {
    FLFormulaInterface* formulas = document().getFormulaInterface();
    if (!formulas) return setError(errors::notSupported);
    const CountedPtr<DSRecordCursor> former = formulas->recordSource();
    formulas->setRecordSource(&cursor_);
    const ErrorNumber error = guarded([&] { return formula.compile(); });
    formulas->setRecordSource(former.get());
    return error;
}

ErrorNumber DSDataSource::collectDrillDownRanges(std::vector<SelectionNode>& ranges) {
    return isDrillDownRoot() ? getDataSourceManager().collectDrillDownRanges(*this, ranges) : errors::none;
}

std::vector<RDFormulaFieldDefinition*> DSDataSource::getParameterSelections() const {
    std::vector<RDFormulaFieldDefinition*> conditions;
    for (const auto& alert : parameters().selectedAlerts()) {
        if (alert->conditionFormula() && alert->isDetailLevel())
            conditions.push_back(alert->conditionFormula());
    }
    return conditions;
}

ErrorNumber DSDataSource::simplifyRecordSelection(SelectionConditionTree& conditions, bool& exact) {
    return run_.analysis->simplifyRecordSelection(conditions, this, exact, false);
}

ErrorNumber DSDataSource::describeQuery(std::vector<CString>& statements, bool& holdSelection) {
    statements.clear();
    holdSelection = false;
    if (!database() || !run_.analysis) return errors::none;
    getDataSourceManager().noteQueryShown();
    QEQueryBuilder query(*database());
    PreparedQuery prepared;
    if (ErrorNumber error = run_.analysis->prepareTablesForReading(*this, query, prepared)) return error;
    if (prepared.nothingToRead) return errors::none;
    holdSelection = prepared.selectionIsWhole;
    return query.getSqlStatements(statements, &holdSelection);
}

// --- Saved data

ErrorNumber DSDataSource::loadSavedData(DSStatusSink* sink) {
    if (!run_.records || (run_.records->isLoaded() && run_.view->areStoredPartsOpened())) return errors::none;
    DiagnosticsEvent event(u"Load saved data");
    const CancelPollingOff quiet(document().rootReport());
    bool formulasInvalid = false;
    // Clears earlier errors, which could otherwise be taken for the cause of a failure below.
    clearCurrentError();
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        if (!run_.records->isLoaded()) {
            run_.records->setProgressSink(sink ? sink : sink_.get());
            if (ErrorNumber failed = run_.records->loadSavedData(formulasInvalid)) return failed;
        }
        return run_.view->areStoredPartsOpened() ? errors::none : run_.view->openStoredParts();
    });
    run_.records->setProgressSink(nullptr);
    if (formulasInvalid) {
        run_.pending |= otherFormulaValues;
        changesHandled_ = false;
    }
    if (error) {
        const CZErrorInfoPtr reason = ensureCurrentError(error);
        if (!reason->isOfMachine()) {
            event.logStop(u"Error occurred, invalidating data source");
            // Packed records of older files may be intact and only lack their decryption key, so they are set
            // aside instead of dropped.
            if (run_.records->awaitsExpansion())
                setRecordsAside();
            else
                forgetData();
        }
        return setErrorWithCause(sourceErrors::savedData, reason);
    }
    run_.view->buildBlocks();
    if (run_.view->lostRecordFilter()) {
        run_.pending.set(DataChange::selectionValues);
        changesHandled_ = false;
    }
    return errors::none;
}

ErrorNumber DSDataSource::loadSoundData() {
    const ErrorNumber error = loadSavedData();
    return error && ensureCurrentError(error)->isOfMachine() ? error : errors::none;
}

ErrorNumber DSDataSource::expandOlderRecords() const {
    SRSavedRecords* records = (isWaiting() ? *former_ : run_).records.get();
    return records ? records->expandOlderData() : errors::none;
}

ErrorNumber DSDataSource::verifySavedRecords() const {
    return run_.records ? run_.records->verifyStores() : errors::none;
}

ErrorNumber DSDataSource::completeSavedRecords() {
    if (ErrorNumber error = loadSavedData()) return error;
    getTotaller();
    if (run_.valid.all() || !hasSavedRecords() || isBusy()) return errors::none;
    const CancelPollingOff quiet(document().rootReport());
    // Ignores errors, because the report is saved anyway and its next run reports them.
    readAll(nullptr, {}).ignore();
    return errors::none;
}

ErrorNumber DSDataSource::discardSavedData() {
    if (ErrorNumber error = loadSoundData()) return error;
    getTotaller();
    totallerStream_.discard();
    constantsStream_.discard();
    const auto leaveFile = [](const RecordRun& run) -> ErrorNumber {
        if (ErrorNumber error = run.view->refresh(true)) return error;
        for (SRSavedRecords* records : {run.records.get(), run.previousRecords.get()}) {
            if (ErrorNumber error = records ? records->discardAllStreams(true) : errors::none) return error;
        }
        return errors::none;
    };
    if (ErrorNumber error = leaveFile(run_); error || !former_) return error;
    if (ErrorNumber error = former_->records ? former_->records->expandOlderData() : errors::none) {
        if (ensureCurrentError(error)->isOfMachine()) return error;
        // Drops the former run if its records can't be converted from an older format, because only converted
        // records can be moved out of the file.
        former_.reset();
        return errors::none;
    }
    // Moves the former run out of the file too, because a failed pass restores it.
    return leaveFile(*former_);
}

}  // namespace varnock
