// The tables of a report's database: finding, adding, renaming and removing them.
#include "database/definition/database_definition.h"

#include "database/tables/table_aliases.h"
#include "fields/definitions/database_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/path_text.h"
#include "model/report/report_definition.h"
#include "platform/text/code_page.h"

namespace varnock {

VARNOCK_CLASS_RECORD(DBDatabaseDefinition, CZObjectWithProxy)

DBDatabaseDefinition::DBDatabaseDefinition(RDReportDocument& document) : document_(document) {}

DBDatabaseDefinition::~DBDatabaseDefinition() {
    notifyDependants(hint::deleted);
}

DBDatabaseDefinition* DBDatabaseDefinition::of(const RDReportDefinition& report) {
    return dynamic_cast<DBDatabaseDefinition*>(report.database());
}

OwnerDocument* DBDatabaseDefinition::getDocument() const {
    return &document_;
}

RDFieldManager* DBDatabaseDefinition::fieldManager() const {
    return document_.reportDefinition() ? report().getFieldManager() : nullptr;
}

CString DBDatabaseDefinition::reportPath() const {
    return folderOfPath(document_.rootReport().path());
}

LONG DBDatabaseDefinition::getConvertDateTimeType() const {
    return (document_.reportDefinition() ? report().databaseSettings : ReportDatabaseSettings())
        .convertDateTimeType;
}

QETableRef* DBDatabaseDefinition::getTable(WORD index) const {
    return index < tables_.size() ? tables_[index].get() : nullptr;
}

CString DBDatabaseDefinition::getTableAlias(std::size_t index) const {
    return index < tables_.size() ? tables_[index]->getAlias() : CString();
}

LONG DBDatabaseDefinition::findTableIndex(const QETablePtr& table) const {
    const auto found = std::ranges::find(tables_, table, &QETableRef::table);
    return found == tables_.end() ? -1 : static_cast<LONG>(found - tables_.begin());
}

QETableRef* DBDatabaseDefinition::findTableByAlias(TextView alias) const {
    const auto found = std::ranges::find_if(
        tables_, [&](const auto& table) { return isSameAlias(table->getAlias(), alias); });
    return found == tables_.end() ? nullptr : found->get();
}

CString DBDatabaseDefinition::makeUniqueAlias(const CString& base) const {
    for (int number = 1;; ++number) {
        const CString alias = base + u"_" + fromUtf8(std::to_string(number));
        if (!findTableByAlias(alias)) return alias;
    }
}

const ValueCopy* DBDatabaseDefinition::findLegacyParameterValue(const CString& name) const {
    const auto found = legacyParameterValues_.find(name);
    return found == legacyParameterValues_.end() ? nullptr : &found->second;
}

void DBDatabaseDefinition::insertTable(QETablePtr table, LONG index) {
    const bool appends = index < 0 || index >= std::ssize(tables_);
    tables_.insert(appends ? tables_.end() : tables_.begin() + index,
                   std::make_unique<QETableRef>(std::move(table), this));
    checkedExpressions_.clear();
}

std::vector<ColumnRefPtr> DBDatabaseDefinition::reportFieldsOf(const QETablePtr& table, bool usedOnly) const {
    std::vector<ColumnRefPtr> columns;
    if (!fieldManager()) return columns;
    for (RDFieldDefinition* field : fieldManager()->getFields(FieldKind::database)) {
        auto* column =
            dynamic_cast<CZComObjectRef*>(static_cast<RDDatabaseFieldDefinition*>(field)->getColumn());
        if (column && column->column().table == table && (!usedOnly || field->useCount() > 0))
            columns.emplace_back(column);
    }
    return columns;
}

bool DBDatabaseDefinition::tableHasReportFields(TextView alias) const {
    const QETableRef* table = findTableByAlias(alias);
    return table && !reportFieldsOf(table->table(), true).empty();
}

ErrorNumber DBDatabaseDefinition::removeTable(CString alias, bool removeFields) {
    const QETableRef* found = findTableByAlias(alias);
    if (!found) return setError(errors::tableNotFound, errors::none, alias);
    const QETablePtr table = found->table();
    if (!removeFields) {
        if (ErrorNumber error = checkJoins(table)) return error;
        if (tableHasReportFields(alias)) return setError(errors::tableInUse, errors::none, alias);
    }
    // Also deletes unused fields, because a later formula could otherwise find a field without a table.
    for (const ColumnRefPtr& column : reportFieldsOf(table, false))
        fieldManager()->deleteDatabaseField(*column);
    links.removeTable(table);
    tables_.erase(tables_.begin() + findTableIndex(table));
    parameterSets.remove(table->alias);
    checkedExpressions_.clear();
    return refreshProcedureParameters();
}

// Fails if other tables in use are joined only through this one: without it, each row of one would be
// combined with every row of the other.
ErrorNumber DBDatabaseDefinition::checkJoins(const QETablePtr& table) const {
    std::vector<QETablePtr> joined = links.neighboursOf(table);
    std::erase_if(joined, [&](const QETablePtr& other) {
        return !tableHasReportFields(other->alias) && links.neighboursOf(other).size() == 1;
    });
    if (joined.size() < 2) return errors::none;
    return setError(errors::engineError, errors::none,
                    table->alias + u" joins " + joined[0]->alias + u" with " + joined[1]->alias +
                        u". Delete its links first.");
}

ErrorNumber DBDatabaseDefinition::renameTableAlias(CString oldAlias, const CString& newAlias) {
    if (oldAlias == newAlias) return errors::none;
    const QETableRef* table = findTableByAlias(oldAlias);
    if (!table) return setError(errors::tableNotFound, errors::none, oldAlias);
    if (const QETableRef* other = findTableByAlias(newAlias); other && other != table)
        return setError(errors::aliasInUse, errors::none, newAlias);
    if (isBlankString(newAlias))
        return setError(errors::engineError, errors::none, u"A table's alias can't be empty.");

    oldAlias = std::exchange(table->table()->alias, newAlias);
    parameterSets.renameTable(oldAlias, newAlias);
    // Changes only the texts of SQL expressions. They are checked later, when their columns also have the new
    // name.
    renameTableInExpressions(*table, oldAlias);
    if (fieldManager()) fieldManager()->renameInFormulas(oldAlias, newAlias, FieldKind::database);
    return errors::none;
}

}  // namespace varnock
