// Reads the records of a report, and reads or replaces its query.
#include "database/definition/database_definition.h"
#include "database/engine/value_conversions.h"
#include "export/export_errors.h"
#include "export/request/export_request.h"
#include "export/request/row_walk.h"
#include "export/request/running_report.h"
#include "fields/definitions/formula_field.h"
#include "format/jobs/paged_document.h"
#include "foundation/automation/com_errors.h"
#include "foundation/dates/day_numbers.h"
#include "model/report/report_definition.h"
#include "platform/com/safe_array.h"
#include "records/manager/data_source_manager.h"
#include "records/source/data_source_base.h"

namespace varnock {

namespace {

Variant dateVariantOf(LONG day, LONG seconds) {
    static const LONG firstDay = makeDayNumber(100, 1, 1);  // the first date of automation values
    if (day == noDay ? seconds == noTime : day < firstDay) return {};
    return Variant::fromDate(dateTimeToOleDate(day, seconds));
}

std::vector<const RDFieldDefinition*> columnsOfRows(const RDReportDefinition& report,
                                                    const ExportRequest::ListFields& listFields) {
    const std::vector<RDFieldDefinition*> fields = listFields(report);
    std::vector<const RDFieldDefinition*> columns(fields.begin(), fields.end());
    const RDFieldManager& manager = *report.getFieldManager();
    for (LONG i = 0; i < manager.getFormulaFieldCount(true, false); ++i) {
        const RDFormulaFieldDefinition* formula = manager.getFormulaField(static_cast<WORD>(i), true, false);
        if (!formula || formula->useCount() == 0) continue;
        const ValueType type = formula->valueType();
        if (!isMemoType(type) && !isBlobOrGraphicType(type) && type != ValueType::none)
            columns.push_back(formula);
    }
    return columns;
}

}  // namespace

ErrorNumber ExportRequest::getParameters(bool prompt, DSReportParameters*& parameters) {
    const ErrorNumber error = guarded([&] { return report_->updateParameters(prompt); });
    parameters = error ? nullptr : report_->parameters();
    return error;
}

HRESULT ExportRequest::refreshData(const IID& caller, bool anew) {
    std::optional<RunningReport::Refresh> refresh;
    if (anew && status_ == PrintingProgress::inProgress) {
        cancelPrinting();
    } else if (anew) {
        refresh = report_->beginRefresh(enableParameterPrompting);
    }
    bool isComplete = false;
    const HRESULT result = run(nullptr, caller, [&] {
        if (ErrorNumber error = refresh ? report_->reopenCubes() : errors::none) return error;
        if (ErrorNumber error = report_->setUpView(nullptr, enableParameterPrompting, true)) return error;
        isComplete = report_->source().isFirstPassComplete();
        report_->countRecordsOfSource();
        return errors::none;
    });
    if (refresh && !isComplete) report_->undoRefresh(std::move(*refresh));
    if (failed(result) || isComplete || status_ == PrintingProgress::cancelled) return result;
    return failWithMessage(caller, errors::readingNotFinished);
}

void ExportRequest::discardSavedData() {
    // Cancels the current job instead of discarding the data, which the job still needs.
    if (status_ == PrintingProgress::inProgress) return cancelPrinting();
    report_->forgetRun();
    document_.discardViewFormatInfos();
    document_.dataSourceManager().discardAllSavedData(true);
    if (RDReportDefinition* report = document_.reportDefinition()) report->discardDatabaseState();
    document_.purgeSharedObjects();
}

HRESULT ExportRequest::countPages(const IID& caller, LONG& count) {
    count = -1;
    // Restores the status afterwards, because hosts read the status of the last job together with the number
    // of pages.
    const PrintingProgress progress = status_;
    const HRESULT result = runOnPages(nullptr, caller, [&](ExportPageJobContext& job) {
        PFPageGenerator* generator = nullptr;
        if (ErrorNumber error = job.getGenerator(generator)) return error;
        if (ErrorNumber error = generator->formatPagesUntil()) return error;
        count = static_cast<LONG>(generator->pageStore().getLastPageNumber());
        return errors::none;
    });
    if (succeeded(result) && progress != PrintingProgress::notStarted) setStatus(progress);
    return result;
}

HRESULT ExportRequest::sqlQueryString(const IID& caller, CString& text) {
    if (status_ == PrintingProgress::inProgress) return returnHResult(E_ACCESSDENIED);
    RDReportDefinition* report = document_.reportDefinition();
    if (!report) return returnHResult(E_POINTER);
    const JobScope scope(document_.jobCancel());
    // Preparing the query may verify the tables, and hosts are notified of this. Prevents them from
    // discarding the records meanwhile.
    const RDReportDocument::Operation operation(document_);
    const ErrorNumber error = guarded([&] {
        CString present;
        bool holdsSelection = false;
        if (ErrorNumber failure = report_->setUpView(nullptr, enableParameterPrompting, false))
            return failure;
        if (ErrorNumber failure = report_->source().getSqlQueryText(present, holdsSelection)) return failure;
        if (text.empty()) text = present;
        return text == present ? errors::none : replaceQuery(text);
    });
    return error ? setComErrorFromEngineError(caller, error) : S_OK;
}

ErrorNumber ExportRequest::replaceQuery(const CString& text) {
    RDReportDefinition& report = *document_.reportDefinition();
    SQLQueryChangeRecord& clauses = DBDatabaseDefinition::of(report)->hostClauses;
    // Gets the report's own query, without the clauses that a host has set before.
    const SQLQueryChangeRecord former = std::exchange(clauses, {});
    CString ownText;
    bool holdsSelection = false;
    const ErrorNumber failure =
        guarded([&] { return report_->source().getSqlQueryText(ownText, holdsSelection); });
    clauses = former;
    if (failure) return failure;

    const bool forMySql = isForMySql(ownText);
    const SQLClauses given = splitClauses(text, forMySql), own = splitClauses(ownText, forMySql);
    // Accepts the GROUP BY of the report's own query, which has one if the server groups the records.
    const bool groupsOtherwise = !given.groupBy.empty() && given.groupBy != own.groupBy;
    if (given.from.empty() || groupsOtherwise)
        return setError(errors::notSupported, errors::none,
                        u"Only the FROM, WHERE and ORDER BY of the query can be changed. For any other "
                        u"query, add a command.");
    bool replacesSelection = false;
    const SQLQueryChangeRecord changes = compareSqlStatements(given, own, replacesSelection);
    RDFormulaFieldDefinition& selection = *report.getSpecialFormula(SpecialFormula::recordSelection);
    if (replacesSelection && !holdsSelection && !selection.text().empty() && !isWrittenAnew(given, own))
        return setError(errors::notSupported, errors::none,
                        u"The database can't apply all of the RecordSelectionFormula, and another WHERE "
                        u"would remove the part that it applies. Add conditions to the present ones with "
                        u"AND, or first clear that formula.");
    clauses = changes;
    document_.discardViewFormatInfos();
    ErrorNumber error;
    if (replacesSelection && !selection.text().empty()) {
        report.setFormulaText(selection, {}, QVFormulaSyntax::varnock);
        // Compiles the empty formula, which otherwise still uses its former fields.
        error = selection.compile();
    }
    document_.dataSourceManager().discardAllSavedData(false);
    report.setModified();
    return error;
}

HRESULT ExportRequest::getNextRows(LONG startRowN, LONG& rowCount, VARIANT& rows,
                                   const ListFields& listFields) {
    const LONG wanted = std::exchange(rowCount, 0);
    if (wanted < 0 || startRowN < 0) return returnHResult(E_INVALIDARG);
    Variant table;
    const HRESULT result = runOnPages(nullptr, {}, [&](ExportPageJobContext&) {
        const std::vector<const RDFieldDefinition*> columns =
            columnsOfRows(*document_.reportDefinition(), listFields);
        table.array = safeArrayCreate(
            VT_VARIANT, std::array<SAFEARRAYBOUND, 2>{
                            {{static_cast<ULONG>(wanted), 0}, {static_cast<ULONG>(columns.size()), 0}}});
        if (!table.array) return setError(errors::memoryFull);
        table.vt = VT_ARRAY | VT_VARIANT;
        const SafeArrayAccess<VARIANT> cells(*table.array);

        const LONG first = std::max(startRowN, 1);
        // Drops the walk if an error occurs, so that the next call begins again.
        std::unique_ptr<RowWalk> walk = std::move(rowWalk_);
        if (!walk || !walk->leadsTo(report_->source(), first))
            walk = std::make_unique<RowWalk>(report_->source());
        if (ErrorNumber error = walk->resume(*report_->parameters())) return error;
        std::vector<char> areOfFooters;
        for (const RDFieldDefinition* column : columns)
            areOfFooters.push_back(column && walk->isOfFooters(*column));
        const auto readColumns = [&](bool ofFooters) {
            for (std::size_t i = 0; i < columns.size(); ++i) {
                if (areOfFooters[i] != ofFooters || !columns[i] || columns[i]->useCount() == 0 ||
                    !walk->cursor().hasField(*columns[i]) || isBlobOrGraphicType(columns[i]->valueType()))
                    continue;
                const void* value = nullptr;
                if (ErrorNumber error = walk->cursor().getValue(RecordPlace::current, *columns[i], value))
                    return error;
                cells.elements()[i * wanted + rowCount] =
                    storedValueToVariant(columns[i]->valueType(), value, dateVariantOf).detach();
            }
            return ErrorNumber();
        };
        for (; rowCount < wanted; ++rowCount) {
            bool isThere = false;
            if (ErrorNumber error = walk->moveTo(first + rowCount, isThere)) return error;
            if (!isThere) break;
            if (ErrorNumber error = readColumns(false)) return error;
            if (std::ranges::find(areOfFooters, true) == areOfFooters.end()) continue;
            if (ErrorNumber error = walk->runFooters()) return error;
            if (ErrorNumber error = readColumns(true)) return error;
        }
        if (ErrorNumber error = walk->pause()) return error;
        rowWalk_ = std::move(walk);
        return errors::none;
    });
    const bool tellsWhy =
        result == E_OUTOFMEMORY || result == E_POINTER || status_ == PrintingProgress::cancelled;
    if (failed(result)) return tellsWhy ? result : E_FAIL;
    rows = table.detach();
    return S_OK;
}

}  // namespace varnock
