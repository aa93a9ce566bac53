#include "database/queries/query_builder.h"

#include "database/definition/database_definition.h"
#include "database/engine/debug_files.h"
#include "database/engine/session_cache.h"
#include "database/queries/field_binding.h"
#include "database/queries/link_plan.h"
#include "database/queries/selection_filter.h"
#include "database/tables/procedure_values.h"
#include "fields/definitions/parameter_field.h"
#include "foundation/errors/error_chain.h"
#include "foundation/modules/application.h"
#include "model/report/report_definition.h"
#include "model/settings/database_options.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

namespace {

std::optional<CString> hostClauseOf(const SQLQueryChangeRecord::Entry& entry) {
    return entry.changed ? std::optional(entry.text) : std::nullopt;
}

void addOnce(std::vector<QEOperand>& operands, QEOperand operand) {
    if (std::ranges::none_of(operands, [&](const QEOperand& known) { return known.isSame(operand); }))
        operands.push_back(std::move(operand));
}

ErrorNumber failureToOpenRowset(HRESULT result) {
    const ErrorNumber cause = reportQueryEngineError(result);
    if (!cause || cause == errors::userCancelled) return cause;
    return setError(result == engine_result::columnGone ? errors::fieldsNotInResult : errors::rowsetNotOpened,
                    cause);
}

HRESULT serveMessagesUntilReady(QERowset& rowset) {
    constexpr std::chrono::milliseconds betweenMessages(20);
    for (;;) {
        const HRESULT result = rowset.waitUntilReady(betweenMessages);
        if (result != S_FALSE) return result;
        CZWinApp* const application = CZWinApp::current();
        while (application && !isJobCancelled() && application->idleOrPump()) {
        }
    }
}

// Returns the options of the first connection that has any.
ErrorNumber getLinkOptions(const DBDatabaseDefinition& definition, LinkOptions& options) {
    for (const QEObjectRef& connection : definition.collectConnections()) {
        if (ErrorNumber error =
                connection.getInfoProperty(u"Apply Inner Joins First", options.applyInnerJoinsFirst))
            return error;
        if (ErrorNumber error =
                connection.getInfoProperty(u"Sort Links By Join Type", options.sortByJoinType))
            return error;
        if (ErrorNumber error = connection.getInfoProperty(u"Sort Links By Level", options.sortByLevel))
            return error;
        if (options.any()) break;
    }
    return errors::none;
}

}  // namespace

ErrorNumber QEQueryBuilder::prepareQuery() {
    query_.reset();
    nothingToRead_ = false;
    if (ErrorNumber error = definition_.openConnections()) return error;
    QEQuery& query = query_.emplace();
    const SQLQueryChangeRecord& host = definition_.hostClauses;
    query.hostClauses = {hostClauseOf(host.from), hostClauseOf(host.where), hostClauseOf(host.orderBy)};
    const DBQueryCallback* callback = definition_.getCallbackObject();
    query.recordLimit = callback && callback->getReadLimit() != 0
                            ? callback->getReadLimit()
                            : static_cast<DWORD>(std::max(getDatabaseOptions().maxRecordsToRead, 0));
    query.textRules = &reportTextRules(definition_.report().getCaseInsensitiveSQLData());
    return errors::none;
}

template <class Add>
ErrorNumber QEQueryBuilder::withOperand(RDFieldDefinition& field, Add&& add) {
    if (!query_) return setError(errors::notSupported);
    QEOperand operand;
    if (ErrorNumber error = definition_.getFieldObject(field, operand)) return error;
    add(std::move(operand));
    return errors::none;
}

ErrorNumber QEQueryBuilder::addField(RDFieldDefinition& field) {
    return withOperand(field, [&](QEOperand operand) { addOnce(query_->fields, std::move(operand)); });
}

ErrorNumber QEQueryBuilder::addSortField(RDFieldDefinition& field, QuerySortOrder order) {
    return withOperand(field, [&](QEOperand operand) {
        query_->sorts.push_back({std::move(operand), order == QuerySortOrder::descending});
    });
}

ErrorNumber QEQueryBuilder::addGroupField(RDFieldDefinition& field) {
    return withOperand(field, [&](QEOperand operand) { addOnce(query_->groups, std::move(operand)); });
}

ErrorNumber QEQueryBuilder::addUsedField(RDFieldDefinition& field) {
    return withOperand(field, [&](const QEOperand& operand) {
        if (!operand.expression) return query_->tables.push_back(operand.column.table);
        query_->tables.insert(query_->tables.end(), operand.expression->tables.begin(),
                              operand.expression->tables.end());
    });
}

ErrorNumber QEQueryBuilder::setSelection(const SelectionConditionTree& selection) {
    return query_ ? toQueryEngineFilter(selection, definition_, query_->selection)
                  : setError(errors::notSupported);
}

ErrorNumber QEQueryBuilder::addLinks() {
    if (!query_) return setError(errors::notSupported);
    if (ErrorNumber error = definition_.links.checkColumns()) return error;
    LinkOptions options;
    const std::vector<QELink>& links = definition_.links.all();
    if (ErrorNumber error = links.empty() ? errors::none : getLinkOptions(definition_, options)) return error;
    query_->links.clear();
    if (options.any()) return buildTableLinkPlan(links, options, query_->links);
    query_->links = links;
    return errors::none;
}

ErrorNumber QEQueryBuilder::setParameterValue(const DSPromptingVarValue& value) {
    if (!query_) return setError(errors::notSupported);
    const std::size_t known = query_->arguments.size();
    for (const auto& table : definition_.getTables()) {
        if (ErrorNumber error = passParameterValuesToQueryEngine(value, *table->table(), query_->arguments))
            return error;
    }
    if (query_->arguments.size() != known) return errors::none;
    return setError(errors::procedureParameterNotFound, errors::none,
                    value.getParameterField()->storedName());
}

ErrorNumber QEQueryBuilder::setDistinct(bool distinct) {
    if (!query_) return setError(errors::notSupported);
    query_->distinct = distinct;
    return errors::none;
}

ErrorNumber QEQueryBuilder::openRowset(QEFieldBinding& binding, bool caseInsensitive, bool inBackground) {
    if (!query_) return setError(errors::rowsetNotOpened, setError(errors::notSupported));
    QEEnginePtr engine;
    if (ErrorNumber error = getQueryEngine(engine)) return error;
    query_->textRules = &reportTextRules(caseInsensitive);
    if (queryEngineDebugSwitches().queryInfo) writeQueryInfoXml(*query_);

    std::unique_ptr<QERowset> rowset;
    HRESULT result = engine->openRowset(*query_, inBackground, rowset);
    if (succeeded(result) && inBackground) result = serveMessagesUntilReady(*rowset);
    if (succeeded(result) && queryEngineDebugSwitches().rowset) {
        writeRowsetXml(*query_, *rowset);
        result = rowset->moveToStart();
    }
    if (ErrorNumber error = failureToOpenRowset(result)) return error;
    binding.columns_ = query_->fields;
    binding.rowset_ = std::move(rowset);
    return errors::none;
}

ErrorNumber QEQueryBuilder::getSqlStatements(std::vector<CString>& statements, bool* holdSelection) {
    if (!query_) return setError(errors::notSupported);
    if (query_->fields.empty()) return errors::none;
    QEEnginePtr engine;
    std::vector<CString> own;
    bool isWhole = false;
    if (ErrorNumber error = getQueryEngine(engine)) return error;
    if (ErrorNumber error = reportQueryEngineError(engine->getSqlStatements(*query_, own, isWhole)))
        return error;
    if (holdSelection && !isWhole) *holdSelection = false;
    statements.insert(statements.end(), own.begin(), own.end());
    return errors::none;
}

}  // namespace varnock
