#include "export/request/running_report.h"

#include "database/definition/database_definition.h"
#include "export/export_errors.h"
#include "export/request/export_dialogs.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/field_collector.h"
#include "fields/definitions/formula_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "format/jobs/paged_document.h"
#include "model/report/report_definition.h"
#include "records/manager/data_source_manager.h"
#include "records/parameters/shared_object_pool.h"
#include "records/source/data_source.h"
#include "records/source/source_errors.h"
#include "rows/progress/status_sinks.h"

namespace varnock {

namespace {

std::atomic<ExportDialogs*> installedDialogs{nullptr};

void expireHostRows(const DataDocument& document) {
    const RDReportDefinition* report = document.reportDefinition();
    const DBDatabaseDefinition* database = report ? DBDatabaseDefinition::of(*report) : nullptr;
    if (!database) return;
    for (const auto& table : database->getTables())
        if (const auto& rows = table->table()->hostRows) rows->expire();
}

// Returns the tables that the database needs for the field's values.
std::vector<CString> tablesOf(const RDFieldDefinition* field) {
    std::vector<CString> tables;
    if (const auto* column = objectCast<RDDatabaseFieldDefinition>(field)) tables = {column->tableName()};
    if (const auto* expression = objectCast<RDSQLExpressionFieldDefinition>(field)) {
        for (const RDFieldDefinition* used : expression->usedFields()) {
            const auto* column = objectCast<RDDatabaseFieldDefinition>(used);
            if (column) tables.push_back(column->tableName());
        }
    }
    return tables;
}

// Fails if the condition uses a column or SQL expression that the records lack. With `mayRead`, accepts a
// field that can still be read without changing which records there are: not one of another table, because
// joining it may add records, and none if the report reads distinct records.
ErrorNumber checkColumnsOfSearch(RDFormulaFieldDefinition& condition, const DSDataSourceBase& source,
                                 const RDReportDefinition& report, bool mayRead) {
    const RecordLayout& layout = source.recordHolder().layout();
    std::vector<CString> readTables;
    for (const FieldSlot& slot : layout.slots(RecordArea::database))
        std::ranges::move(tablesOf(slot.field.get()), std::back_inserter(readTables));
    FieldCollector used;
    condition.collectFields(used);
    for (const RDFieldDefinition* field : used.fields()) {
        const bool isRead =
            field->getKind() == FieldKind::database || field->getKind() == FieldKind::sqlExpression;
        if (!isRead || layout.find(*field)) continue;
        const bool needsOtherTable = std::ranges::any_of(tablesOf(field), [&](const CString& table) {
            return std::ranges::find(readTables, table) == readTables.end();
        });
        if (!mayRead || needsOtherTable || DBDatabaseDefinition::readsDistinctRecords(report))
            return setError(sourceErrors::searchNeedsOtherRecords, errors::none, field->getName());
    }
    return errors::none;
}

}  // namespace

ExportDialogs* setExportDialogs(ExportDialogs* dialogs) noexcept {
    return installedDialogs.exchange(dialogs);
}

ExportDialogs* exportDialogs() noexcept {
    return installedDialogs;
}

RunningReport::ActiveJob::ActiveJob(RunningReport& report, ExportJobContext& job,
                                    std::function<DWORD()> recordsPrinted)
    : report_(report), job_(job), recordsPrinted_(std::move(recordsPrinted)) {
    report.sink_->reset();
    job.attachStatusSink(report.sink_.get());
    const std::lock_guard guard(report.lock_);
    former_ = std::exchange(report.active_, this);
}

RunningReport::ActiveJob::~ActiveJob() {
    report_.counts();
    const std::lock_guard guard(report_.lock_);
    report_.active_ = former_;
}

RunningReport::RunningReport(PagedDocument& document)
    : document_(document), sink_(new DSSyncStatusSink([self = std::weak_ptr(self_)] {
          if (const auto living = self.lock()) (*living)->poll();
      })) {}

RunningReport::~RunningReport() = default;

ErrorNumber RunningReport::updateParameters(bool prompt) {
    const ParameterDemands demands{.requireValues = prompt && isPromptPending_};
    const SharedObjectPool& pool = document_.getSharedObjectPool();
    DSReportParametersRef* run = pool.findParametersRef(document_, true, true);
    std::unique_ptr<DSReportParametersRef> made;
    if (!run)
        made = std::make_unique<DSReportParametersRef>(std::make_unique<DSReportParameters>(&document_));
    DSReportParametersRef& next = run ? *run : *made;
    // Copies the parameter values of a subreport from its main report's run, because hosts set them there.
    const DSReportParametersRef* main =
        document_.isSubreport() ? pool.findParametersRef(document_.rootData(), true, true) : nullptr;
    if (const auto* given = main ? main->parameters().findParameterSet(&document_) : nullptr)
        next.parameters().copyGivenValues(*given);
    if (ErrorNumber error = next.updateParameters(demands)) {
        const CZErrorInfoPtr chain = ensureCurrentError(error);
        if (chain->hasCode(errors::userCancelled) && !chain->hasCode(errors::nobodyToAsk))
            isPromptPending_ = false;
        return error;
    }
    wholeRun_ = ParametersUse(run ? run : &document_.internSharedObject(std::move(made)));
    setRun(*wholeRun_);
    return errors::none;
}

ErrorNumber RunningReport::findDrilledSubreport(const PageRequestContext& view, bool prompt) {
    PageRequestContext containing;
    containing.groupPath = view.containingGroupPath;
    containing.groupName = view.containingGroupName;
    if (ErrorNumber error = setUpView(&containing, prompt, true)) return error;
    DSDataSourceParameters values;
    {
        ExportPageJobContext job(source(), parameters());
        const ActiveJob active(*this, job);
        if (ErrorNumber error = job.makeSubreportParameters(view, values)) return error;
    }
    auto found = std::make_unique<DSReportParameters>(values.document());
    found->replaceParameterSet(values);
    SharedObjectPool& pool = document_.getSharedObjectPool();
    const bool isNew = !pool.findHandleForParameters(*found);
    DSReportParametersRef& run = pool.importParameters(std::move(found));
    run.parameters().isOfOneRecord |= isNew;
    setRun(run);
    return errors::none;
}

ErrorNumber RunningReport::resolveView(const PageRequestContext* view, bool prompt) {
    if (view && view->isOfSubreport()) {
        if (ErrorNumber error = findDrilledSubreport(*view, prompt)) return error;
    } else {
        if (ErrorNumber error = updateParameters(prompt)) return error;
        if (ErrorNumber error = readForViewer(prompt)) return error;
    }
    if (!view || view->groupPath.empty()) return errors::none;
    // Reads the records of the whole report, because the group is looked up there.
    if (ErrorNumber error = prepareSource(prompt, true)) return error;
    const GroupPath path(view->groupPath);
    if (!view->groupKeys.empty()) {
        std::vector<BYTE> keys;
        if (ErrorNumber error = source().getGroupKeys(path, keys)) return error;
        if (keys != view->groupKeys) return setError(sourceErrors::viewIsElsewhere);
    }
    std::unique_ptr<DSReportParametersRef> group;
    if (ErrorNumber error = run_->createDrillDown(path, group)) return error;
    setRun(document_.internSharedObject(std::move(group)));
    return errors::none;
}

ErrorNumber RunningReport::readForViewer(bool prompt) {
    ViewerSelection& selection = document_.reportDefinition()->viewerSelection();
    if (!selection.isOn()) return errors::none;
    if (ErrorNumber error = selection.check()) return error;
    if (ErrorNumber error = prepareSource(prompt, false)) return error;
    // Doesn't read the report's own records during a search, because they would be dropped at the end of the
    // search.
    if (source().hasSavedRecords() || document_.dataSourceManager().isSearching()) return errors::none;
    selection.turn(false);
    const ErrorNumber error = guarded([&] { return prepareSource(prompt, true); });
    selection.turn(true);
    return error;
}

ErrorNumber RunningReport::setUpView(const PageRequestContext* view, bool prompt, bool readsRecords) {
    if (ErrorNumber error = resolveView(view, prompt)) return error;
    return prepareSource(prompt, readsRecords);
}

ErrorNumber RunningReport::searchView(const PageRequestContext* view, bool prompt, TextView formula,
                                      const Search& search) {
    // Sets up the view first, because only then is it known whether it shows a subreport, which has its own
    // condition.
    if (ErrorNumber error = setUpView(view, prompt, true)) return error;
    PagedDocument& document = PagedDocument::of(source());
    RDReportDefinition& report = *document.reportDefinition();
    RDFormulaFieldDefinition& condition = *report.getSpecialFormula(SpecialFormula::recordSearch);
    const auto setCondition = [&](TextView text) {
        report.setFormulaTextIfChanged(condition, text, QVFormulaSyntax::varnock);
        document.markDataSourcesChanged();
        return condition.compile();
    };
    document.dataSourceManager().beginSearch();
    const ErrorNumber error = guarded([&]() -> ErrorNumber {
        if (ErrorNumber failed = setCondition(formula)) return failed;
        if (ErrorNumber failed = checkColumnsOfSearch(condition, source(), report, true)) return failed;
        if (ErrorNumber failed = setUpView(view, prompt, true)) return failed;
        if (ErrorNumber failed = checkColumnsOfSearch(condition, source(), report, false)) return failed;
        return search(condition);
    });
    const CZErrorInfoPtr reason = error ? ensureCurrentError(error) : nullptr;
    guarded([&] { return setCondition({}); }).ignore();
    document.dataSourceManager().endSearch();
    return error ? setCurrentError(reason) : errors::none;
}

ErrorNumber RunningReport::prepareSource(bool prompt, bool readsRecords) {
    DSDataSourceBase* prepared = nullptr;
    sink_->reset();
    if (ErrorNumber error = run_->prepareDataSource(prepared, prompt && isPromptPending_, sink_.get()))
        return error;
    if (!prepared) return setError(errors::notSupported);
    return readsRecords ? readRecords() : errors::none;
}

ErrorNumber RunningReport::readRecords() {
    if (source().isFirstPassComplete()) return errors::none;
    // Registers a job, so that the number of records can be queried while they are read.
    ExportPageJobContext job(source(), parameters());
    const ActiveJob active(*this, job);
    return job.readRecords();
}

void RunningReport::forgetRun() {
    run_ = wholeRun_ = {};
    isPromptPending_ = true;
    expireHostRows(document_);
    for (const DataDocument* subreport : document_.subreportDocuments()) expireHostRows(*subreport);
}

RunningReport::Refresh RunningReport::beginRefresh(bool prompt) {
    Refresh refresh{{}, wholeRun_.get(), isPromptPending_};
    SharedObjectPool& pool = document_.getSharedObjectPool();
    // Keeps the parameter values if the user isn't asked, because parameters without values would be null.
    std::unique_ptr<DSReportParameters> given;
    if (const auto* run = prompt ? nullptr : pool.findParametersRef(document_, true, true)) {
        given = std::make_unique<DSReportParameters>(&document_);
        for (const auto& set : run->parameters().sets()) given->copyGivenValues(*set);
    }
    forgetRun();
    refresh.runs = pool.takeUnused(document_);
    if (given) pool.importParameters(std::move(given));
    document_.rootReport().discardViewFormatInfos();
    document_.dataSourceManager().beginRefresh();
    for (const DataDocument* subreport : document_.subreportDocuments())
        subreport->dataSourceManager().beginRefresh();
    if (RDReportDefinition* report = document_.reportDefinition()) report->discardDatabaseState();
    return refresh;
}

ErrorNumber RunningReport::reopenCubes() {
    if (ErrorNumber error = document_.dataSourceManager().reopenCubes()) return error;
    for (const DataDocument* subreport : document_.subreportDocuments()) {
        if (ErrorNumber error = subreport->dataSourceManager().reopenCubes()) return error;
    }
    return errors::none;
}

void RunningReport::undoRefresh(Refresh refresh) {
    forgetRun();
    SharedObjectPool& pool = document_.getSharedObjectPool();
    pool.takeUnused(document_).clear();
    pool.putBack(std::move(refresh.runs));
    restoreRecords();
    wholeRun_ = ParametersUse(refresh.wholeRun.get());
    isPromptPending_ = refresh.wasPromptPending;
}

void RunningReport::undoUnfinishedRefresh() {
    if (!document_.dataSourceManager().hasRecordsFromBeforeRefresh()) return;
    document_.rootReport().discardViewFormatInfos();
    restoreRecords();
}

void RunningReport::restoreRecords() {
    document_.dataSourceManager().undoRefresh();
    for (const DataDocument* subreport : document_.subreportDocuments())
        subreport->dataSourceManager().undoRefresh();
}

void RunningReport::poll() {
    counts();
    document_.pollCancel();
}

RunningReport::Counts RunningReport::counts() {
    ActiveJob* own = nullptr;
    {
        const std::lock_guard guard(lock_);
        if (active_ && active_->thread_ == std::this_thread::get_id()) own = active_;
    }
    // Counts without the lock, because a source may read its totals for this and then report progress, which
    // calls this function again.
    const DSDataSourceBase* read = own ? own->job_.dataSource() : nullptr;
    const Counts found = read ? Counts{read->getRecordCount(), read->getSelectedRecordCount(),
                                       own->recordsPrinted_ ? own->recordsPrinted_() : 0}
                              : Counts{};
    const std::lock_guard guard(lock_);
    if (read) counts_ = found;
    return counts_;
}

void RunningReport::countRecordsOfSource() {
    const Counts found{source().getRecordCount(), source().getSelectedRecordCount(), 0};
    const std::lock_guard guard(lock_);
    counts_ = found;
}

}  // namespace varnock
