// Connects the fields of a report with the columns, expressions and parameters of its database.
#include "database/definition/connection_lease.h"
#include "database/definition/database_definition.h"
#include "database/engine/code_maps.h"
#include "database/engine/session_cache.h"
#include "database/engine/sql_tokens.h"
#include "database/queries/field_reader.h"
#include "database/tables/expression_tables.h"
#include "database/tables/table_aliases.h"
#include "fields/definitions/database_field.h"
#include "fields/definitions/parameter_field.h"
#include "fields/definitions/sql_expression_field.h"
#include "fields/definitions/summary_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/archives/archive_fields.h"
#include "foundation/errors/error_chain.h"
#include "foundation/records/record_fields.h"
#include "model/objects/subreport_links.h"
#include "model/report/report_definition.h"
#include "model/settings/database_options.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

// Splits at the position that `findColumnSeparator` returns and drops the separator itself.
// Without a separator, both outputs stay unchanged.
bool splitQualifiedName(const CString& name, CString& table, CString& field) {
    const std::size_t separator = findColumnSeparator(name);
    if (separator == TextView::npos) return false;
    table = name.view().substr(0, separator);
    field = name.view().substr(separator + 1);
    return true;
}

// Returns the field's column, or null for other kinds of fields.
const CZComObjectRef* columnOfField(const RDFieldDefinition& field) {
    const auto* databaseField = dynamic_cast<const RDDatabaseFieldDefinition*>(&field);
    // The second cast also gives null if the field has no column or has one of another class.
    return databaseField ? dynamic_cast<const CZComObjectRef*>(databaseField->getColumn()) : nullptr;
}

// Returns the report's field for the parameter, or null if there is none yet.
const RDPromptingVarFieldDefinition* findFieldOf(const QEParameter& parameter, const RDFieldManager& fields) {
    for (const RDFieldDefinition* field : fields.getFields(FieldKind::parameter)) {
        const auto& known = static_cast<const RDPromptingVarFieldDefinition&>(*field);
        // Skips the report's own parameters, so that one with the same source name isn't taken for
        // the database's parameter.
        if (known.options().parameterType != QVParameterFieldType::report &&
            known.sourceParameterName() == parameter.name) {
            return &known;
        }
    }
    return nullptr;
}

// Reads the blobs of a single field, row by row. `openBlob` adds the field to `rows` and prepares
// the query before it hands out the reader, so `readNext` can rely on both.
class ColumnBlobReader final : public BlobReader {
public:
    explicit ColumnBlobReader(DBDatabaseDefinition& definition) : rows(definition, false) {}

    ErrorNumber readNext(GlobalBlockPtr& part) override {
        part.reset();
        // Skips rows that yield no blob, because a null `part` without an error tells the caller
        // that the rows have ended.
        while (!part) {
            bool gotRow = false;
            if (ErrorNumber error = rows.fetchNext(gotRow); error || !gotRow) return error;
            if (ErrorNumber error = rows.readBlob(0, part)) return error;
        }
        return errors::none;
    }

    QEFieldReader rows;
};

}  // namespace

ErrorNumber DBDatabaseDefinition::findDatabaseField(const CString& qualifiedName, ColumnRefPtr& field) const {
    CString alias, name;
    // A name without a table part fails at once; the tables aren't searched for a column of that
    // name.
    if (splitQualifiedName(qualifiedName, alias, name)) return findFieldInTable(name, alias, field);
    return setError(errors::databaseFieldNotFound, errors::none, qualifiedName);
}

ErrorNumber DBDatabaseDefinition::findFieldInTable(const CString& name, TextView alias,
                                                   ColumnRefPtr& field) const {
    const QETableRef* table = findTableByAlias(alias);
    // If the report has a query file and a single table, any alias means that table. This comes
    // after the exact search, so a matching alias still decides first.
    if (!table && queryFileReport_ && tables_.size() == 1) table = tables_.front().get();
    // Also accepts the name that a table had before invalid characters in its alias were replaced.
    if (!table) table = findTableByAlias(makeValidAlias(trimmed(alias)));
    return table ? table->findField(name, field)
                 : setError(errors::databaseFieldNotFound, errors::none, name);
}

// Appends to the list without clearing it, in the order of the tables and then of the columns that
// `listFields` gives.
ErrorNumber DBDatabaseDefinition::getColumns(std::vector<DatabaseColumnPtr>& columns) {
    for (const auto& table : tables_) {
        for (const ColumnRefPtr& field : table->listFields()) columns.emplace_back(field);
    }
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::findColumn(const CString& qualifiedName, DatabaseColumnPtr& column) {
    ColumnRefPtr field;
    const ErrorNumber error = findDatabaseField(qualifiedName, field);
    // Assigned on failure too, so the caller's earlier column doesn't survive a failed search.
    column = field;
    return error;
}

ErrorNumber DBDatabaseDefinition::findColumn(const CString& table, const CString& name,
                                             DatabaseColumnPtr& column) {
    ColumnRefPtr field;
    const ErrorNumber error = findFieldInTable(name, table, field);
    column = field;
    return error;
}

// Must accept the same names as `findFieldInTable`, or a column could be found under a name that
// this method rejects. The corrected alias counts only if no table has the written one, because an
// exact match takes precedence there too.
bool DBDatabaseDefinition::isTableName(TextView written, TextView alias) const {
    return isSameAlias(written, alias) || (queryFileReport_ && tables_.size() == 1) ||
           (!findTableByAlias(written) && isSameAlias(makeValidAlias(trimmed(written)), alias));
}

bool DBDatabaseDefinition::isColumnName(TextView written, TextView name) const {
    return isSameEngineName(trimmed(written), trimmed(name));
}

ColumnDisplay DBDatabaseDefinition::getColumnDisplay() const {
    return getDatabaseOptions().displayDBFieldBy;
}

ErrorNumber DBDatabaseDefinition::getParameters(std::vector<std::unique_ptr<DatabaseParameter>>& parameters) {
    const RDReportDefinition* main = report().getMainReport();
    // The links belong to the main report, so a subreport has to look up its own there by its
    // document.
    const RDPromptingVarLinkObject* links = main ? main->subreports().findLinks(&document_) : nullptr;
    for (const auto& table : tables_) {
        // Copies the parameter, because its type may be replaced below and the table's own
        // parameter must keep the type that the database gave.
        for (QEParameter parameter : table->table()->parameters) {
            if (!parameter.isInput()) continue;
            // Uses the type of the report's field for parameters of commands, whose types databases don't
            // report, and for parameters of subreport links, whose values databases convert.
            const auto* field = findFieldOf(parameter, *fieldManager());
            if (field && (table->getKind() == QETableKind::command ||
                          (links && links->findLink(field->parameterNumber())))) {
                parameter.type = field->valueType();
            }
            parameters.push_back(std::make_unique<QEInterfaceHolder>(table->table(), std::move(parameter)));
        }
    }
    if (!links || tables_.empty()) return errors::none;
    // Keeps a linked parameter if the table that had it was replaced by one without it, so that the next run
    // fails. Otherwise, the subreport would show all records instead of the linked ones.
    for (const RDFieldDefinition* known : fieldManager()->getFields(FieldKind::parameter)) {
        const auto& field = static_cast<const RDPromptingVarFieldDefinition&>(*known);
        // A link without a field in the main report supplies no value, so it doesn't count as a
        // link here.
        const auto isLink = [&](const auto& link) {
            return link->mainField() && link->getParameterNumber() == field.parameterNumber();
        };
        if (field.options().parameterType == QVParameterFieldType::report ||
            std::ranges::none_of(links->links(), isLink))
            continue;
        // Rebuilds the parameter from the report's field, the remaining source of its name and
        // type.
        QEParameter lost;
        lost.name = field.sourceParameterName();
        lost.type = field.valueType();
        // Compares names, so that a parameter already listed by a table isn't added twice. A lost
        // one is attached to the first table, since `QEInterfaceHolder` needs a table to reach a
        // connection; the check for empty `tables_` above makes `front` valid.
        if (std::ranges::find(parameters, lost.name, &DatabaseParameter::name) == parameters.end())
            parameters.push_back(
                std::make_unique<QEInterfaceHolder>(tables_.front()->table(), std::move(lost)));
    }
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::refreshProcedureParameters() {
    return fieldManager() ? fieldManager()->refreshParameters(false) : errors::none;
}

std::unique_ptr<BlobReader> DBDatabaseDefinition::openBlob(RDFieldDefinition& field) {
    auto reader = std::make_unique<ColumnBlobReader>(*this);
    // The field has to be added before the query is prepared. As it's the first one added,
    // `readNext` reads it at index 0. Either error gives a null reader.
    if (reader->rows.addField(field) || reader->rows.prepare()) return nullptr;
    return reader;
}

// --- Parts of queries

ErrorNumber DBDatabaseDefinition::makeExpression(const CString& name, const CString& text,
                                                 const std::vector<RDFieldDefinition*>& fields,
                                                 QEExpression& expression) const {
    // The first table's connection stands for the whole report, both in this test and in the
    // expression built below.
    if (tables_.empty() || !tables_.front()->getConnection().supportsExpressions())
        return setError(errors::noSqlExpressions);
    expression = {name, text, tables_.front()->table()->connection, {}, {}};
    // Results are kept by text alone, so two fields with the same text share one validation. The
    // name and connection are still those of this call.
    if (const auto known = checkedExpressions_.find(text); known != checkedExpressions_.end()) {
        expression.tables = known->second.tables;
        expression.result = known->second.result;
        return errors::none;
    }
    for (const RDFieldDefinition* field : fields) {
        const CZComObjectRef* column = columnOfField(*field);
        // Lists a table once even if several fields come from it, in the order in which the fields
        // first mention it.
        if (column && std::ranges::find(expression.tables, column->column().table) == expression.tables.end())
            expression.tables.push_back(column->column().table);
    }
    // With a single table there is no doubt which one is meant, so it's given even if the
    // expression uses no fields, as in a constant.
    if (tables_.size() == 1) expression.tables = {tables_.front()->table()};

    QEEnginePtr engine;
    if (ErrorNumber error = getQueryEngine(engine)) return error;
    if (ErrorNumber error = reportQueryEngineError(engine->validateExpression(expression)))
        return explainTableNames(text, error);
    // Stored after success only, so a text that failed is validated again at the next call.
    checkedExpressions_[text] = expression;
    return errors::none;
}

// If the expression has a table's name instead of its alias, adds the alias to the error, because queries
// accept only aliases.
ErrorNumber DBDatabaseDefinition::explainTableNames(TextView expression, ErrorNumber failure) const {
    // Takes one token at a time off the front and stops at the first table name that explains the
    // failure.
    while (!expression.empty()) {
        const SqlToken token = firstSqlToken(expression);
        expression.remove_prefix(token.text.size());
        // A quoted token needs more than its two quotes to contain a name. For example, `"Orders"`
        // has 8 characters, of which the 6 from position 1 are compared.
        const bool isQuoted = token.kind == SqlToken::Kind::quoted && token.text.size() > 2;
        const TextView name = isQuoted ? token.text.substr(1, token.text.size() - 2) : token.text;
        const auto found = std::ranges::find_if(
            tables_, [&](const auto& table) { return isSameEngineName(table->getName(), name); });
        // A name that is also some table's alias is valid in a query, so it can't be what went
        // wrong.
        if (found == tables_.end() || findTableByAlias(name)) continue;
        CZErrorInfoPtr reason = ensureCurrentError(failure);
        while (reason->cause()) reason = reason->cause();
        const ErrorNumber explained = setError(reason->code(), errors::none,
                                               reason->detail() + u" In this report, the table " + name +
                                                   u" is called " + (*found)->getAlias() + u".");
        // If the innermost error has the same code as the failure, the new error already stands
        // for it. Otherwise it becomes the cause of the failure, so that the caller gets the code
        // it expects.
        return explained == failure ? failure : setError(failure, explained);
    }
    return failure;
}

// Call this after the table has received its new alias, because the new name is read from `table`
// and the old one is passed in.
void DBDatabaseDefinition::renameTableInExpressions(const QETableRef& table, TextView oldAlias) {
    if (!fieldManager()) return;
    // A function instead of a text, because making the quoted name may open the table's
    // connection. If that fails, the error is cleared and renaming continues with the quoting that
    // the connection offers.
    const auto quotedAlias = [&] {
        if (openTableConnection(table)) clearCurrentError();
        return table.getConnection().quoteName(table.getAlias());
    };
    const auto renamed = [&](const CString& text) {
        return renameTableInExpression(text, oldAlias, table.getAlias(), quotedAlias);
    };
    for (RDFieldDefinition* field : fieldManager()->getFields(FieldKind::sqlExpression)) {
        auto& expression = static_cast<RDSQLExpressionFieldDefinition&>(*field);
        expression.setSQLText(renamed(expression.sqlText()));
    }
    // If the host has its own FROM clause without the old alias, doesn't rename the table in the host's other
    // clauses, because they use the names from that clause.
    if (SQLQueryChangeRecord::Entry& from = hostClauses.from; from.changed) {
        const CString own = renameTableInFromClause(from.text, oldAlias, table.getAlias(), quotedAlias);
        // `exchange` stores the new clause and returns the previous one. If both are equal, the
        // old alias wasn't in the clause, and the other two clauses stay as they are.
        if (std::exchange(from.text, own) == own) return;
    }
    for (SQLQueryChangeRecord::Entry* clause : {&hostClauses.where, &hostClauses.orderBy})
        clause->text = renamed(clause->text);
}

ErrorNumber DBDatabaseDefinition::checkSQLExpression(const CString& expression,
                                                     const std::vector<RDFieldDefinition*>& fields,
                                                     ValueType& type, DWORD& length) {
    // Connections must be open before the engine can validate the expression, and the lease covers
    // the rest of the method.
    if (ErrorNumber error = openConnections()) return error;
    const ConnectionUseLease lease(*this);
    // Forgets the earlier result, so that an explicit check asks the engine again instead of
    // repeating what was true before a table changed.
    checkedExpressions_.erase(expression);
    QEExpression checked;
    if (ErrorNumber error = makeExpression(expression, expression, fields, checked)) return error;
    // Converts the engine's type to the one that the report shows. With date-times set to become
    // strings, an expression that yields a date-time is reported as a string.
    const ValueShape shape = reportShapeOf(checked.result, this);
    type = shape.type;
    length = shape.length;
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::getFieldObject(RDFieldDefinition& field, QEOperand& operand) const {
    // Starts from an empty operand with the field's own type and length, so nothing from the
    // caller's earlier use remains.
    operand = {{}, nullptr, QESummary::none, field.valueType(), field.valueLength()};
    if (const CZComObjectRef* column = columnOfField(field)) {
        operand.column = column->column();
        return errors::none;
    }
    if (const auto* source = dynamic_cast<const RDSQLExpressionFieldDefinition*>(&field)) {
        auto expression = std::make_shared<QEExpression>();
        // The operand shares the expression before it's filled, so after an error it may hold an
        // incomplete one. Use the operand only if the result is `errors::none`.
        operand.expression = expression;
        return makeExpression(source->storedName(), source->sqlText(), source->usedFields(), *expression);
    }
    const auto* summary = dynamic_cast<const RDSummaryFieldDefinition*>(&field);
    const QESummary operation =
        summary ? summaryOperationToQueryEngine(summary->operation()) : QESummary::none;
    RDFieldDefinition* summarized = field.getSummarizedField();
    // Refuses summaries of summaries. Formulas and other fields without a column, expression or
    // supported operation end here too.
    if (operation == QESummary::none || !summarized || summarized->getKind() == FieldKind::summary)
        return setError(errors::notSupported);
    if (ErrorNumber error = getFieldObject(*summarized, operand)) return error;
    // Must follow the call above, which resets the whole operand, including `summary`. The type
    // and length therefore remain those of the summarized field, not of its summary.
    operand.summary = operation;
    return errors::none;
}

// --- Columns of older reports, which are stored by name and may be missing from their tables

ErrorNumber DBDatabaseDefinition::loadColumn(TslvStream& stream, ValueType type, DWORD length,
                                             DatabaseColumnPtr& column) {
    WORD kind = 0;
    std::vector<BYTE> bytes;
    const auto describe = [&](RecordFields& record) {
        record.int16(kind);
        record.list16(bytes, [&](BYTE& byte) { record.int8(byte); });
    };
    // Both overloads of `loadColumn` read a kind and a counted list of bytes, and differ only in
    // the container. `loadOlderColumn` interprets them.
    if (ErrorNumber error = loadFields(stream, describe)) return error;
    return loadOlderColumn(kind, bytes, type, length, column);
}

ErrorNumber DBDatabaseDefinition::loadColumn(CArchive& archive, ValueType type, DWORD length,
                                             DatabaseColumnPtr& column) {
    ArchiveFields fields(archive);
    WORD kind = 0, count = 0;
    fields.int16(kind);
    fields.int16(count);
    std::vector<BYTE> bytes(count);
    for (BYTE& byte : bytes) fields.int8(byte);
    // Tests for errors once after all reads, before any of the values is used.
    return fields.error() ? fields.error() : loadOlderColumn(kind, bytes, type, length, column);
}

ErrorNumber DBDatabaseDefinition::loadOlderColumn(WORD kind, std::span<const BYTE> bytes, ValueType type,
                                                  DWORD length, DatabaseColumnPtr& column) {
    constexpr WORD kindWithHead = 0x102C;
    constexpr std::size_t headSize = 8;
    // This kind has 8 bytes before the name. If fewer are stored, `min` keeps `subspan` within
    // range and the name becomes empty.
    if (kind == kindWithHead) bytes = bytes.subspan(std::min(headSize, bytes.size()));
    // The name ends at the first zero byte, or at the end of the bytes if there is none.
    const CString qualifiedName = toWideString(std::string(bytes.begin(), std::ranges::find(bytes, 0)));
    if (!findColumn(qualifiedName, column)) return errors::none;
    // A missing column is expected here and handled below, so the error from the search must not
    // remain as the current one.
    clearCurrentError();

    CString alias, name;
    if (!splitQualifiedName(qualifiedName, alias, name))
        return setError(errors::databaseFieldNotFound, errors::none, qualifiedName);
    const QETableRef* table = findTableByAlias(alias);
    // Makes the same exception for query files as `findFieldInTable`, so that the column is added
    // to the table that the final search will use.
    if (!table && queryFileReport_ && tables_.size() == 1) table = tables_.front().get();
    if (!table) return setError(errors::tableNotFound, errors::none, alias);
    if (type > ValueType::dateTime) return setError(errors::notSupported);
    // Adds the missing column with its stored type, so that the field can be loaded although its
    // table lacks the column. The length is kept between one character and `maxStringLength`; a
    // stored 0 becomes 2 bytes.
    table->table()->fields.push_back(
        {name, {}, type, std::clamp<DWORD>(length, sizeof(char16_t), maxStringLength), {}});
    return findColumn(alias, name, column);
}

}  // namespace varnock
