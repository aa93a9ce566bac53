// Replaces a table of a report by another one, which gets the old alias and, as far as they fit, the fields
// and links.
#include "database/definition/database_definition.h"
#include "database/legacy/query_tables.h"
#include "database/tables/source_tables.h"
#include "database/tables/table_aliases.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "model/report/report_definition.h"
#include "model/settings/database_options.h"

namespace varnock {

namespace {

// Takes the old field definitions for a table that isn't compared with its database.
void copyFieldDefinitions(const QETable& from, QETable& to) {
    if (to.fields.empty()) to.fields = from.fields;
    for (QEField& field : to.fields) {
        const QEField* old = from.findField(field.name);
        if (old) field = {field.name, old->description, old->type, old->length, field.nativeType};
    }
}

void mapFieldsByPosition(FieldMapping& mapping) {
    const std::vector<ColumnRefPtr> oldFields = mapping.oldTable.listFields();
    const std::vector<ColumnRefPtr>& newFields = mapping.databaseFields;
    for (std::size_t i = 0; i < oldFields.size(); ++i) {
        if (i < newFields.size() &&
            areFieldTypesCompatible(true, oldFields[i]->valueType(), newFields[i]->valueType())) {
            mapping.mapped.push_back({oldFields[i], newFields[i]});
        } else {
            mapping.unmapped.push_back(oldFields[i]);
        }
    }
}

// Takes the types of dates and times from the old table, because hosts have a single type for dates, times
// and date-times.
void adoptMomentTypes(const QETableRef& oldTable, const QETableRef& rows, bool byPosition) {
    const std::vector<ColumnRefPtr> oldFields = oldTable.listFields();
    for (QEField& field : rows.table()->fields) {
        if (field.type != ValueType::dateTime) continue;
        const QEField* old = oldTable.table()->findField(field.name);
        if (byPosition) {
            const auto place = static_cast<std::size_t>(rows.indexOfField(field.name));
            old = place < oldFields.size() ? &oldFields[place]->column().field : nullptr;
        }
        if (!old || (old->type != ValueType::date && old->type != ValueType::time)) continue;
        field.type = old->type;
        field.length = storedLength(old->type);
    }
}

// Whether both are the same table of their databases, the same command or the same rows of a host. Names
// aren't enough, because all commands have the same one. A saved report has no reference to a host's object,
// so only the fields of its rows can be compared.
bool readsSame(const QETable& one, const QETable& other) {
    const bool haveRows = one.hostRows && other.hostRows;
    return one.kind == other.kind && isSameEngineName(one.location(), other.location()) &&
           one.commandText == other.commandText &&
           (haveRows ? one.hostRows->areOfSameObject(*other.hostRows) : one.hostRows == other.hostRows) &&
           (!one.holdsHostRows() || one.fields == other.fields);
}

// Reads the table from the query file `given` or, if that is empty, from the file that the connection names.
ErrorNumber readTableOfQueryFile(const QETableRef& present, const QEObjectRef& connection,
                                 const CString& given, DBDatabaseDefinition& database, QETablePtr& table) {
    // Hosts often pass back the table's current location, which is only a name and not a path.
    const bool isGiven = !given.empty() && given != present.location();
    CString path = isGiven ? given : connection.getProperty(property_name::dataFile);
    const bool isQueryFile = endsWith(path, u".qry", false);
    if (!isGiven && !isQueryFile) path = connection.getProperty(property_name::queryFile);
    if (ErrorNumber error = convertQueryFile(path, database, table)) {
        if (!isGiven || isQueryFile) return error;
        return setError(error, errors::none,
                        u"The table reads a query file. For a table of a database, set its DllName first.");
    }
    QEObjectRef(table->connection).writeLogOnInfo({{}, {}, {}, connection.readLogOnInfo().password});
    return errors::none;
}

}  // namespace

ErrorNumber DBDatabaseDefinition::setTableLocation(ReportTable& table, const CString& location,
                                                   const CString& connectText, const CString& dataFile) {
    return setTableLocation(static_cast<QETableRef&>(table).getAlias(), location, connectText, {}, dataFile);
}

ErrorNumber DBDatabaseDefinition::setTableLocation(const CString& alias, const CString& tableName,
                                                   const CString& connectText, const CString& driverName,
                                                   const CString& dataFile) {
    const QETableRef* present = findTableByAlias(alias);
    if (!present) return setError(errors::tableNotFound, errors::none, alias);
    const QETablePtr oldTable = present->table();

    // Changes a copy of the connection, because other tables may share it.
    QEObjectRef connection;
    if (ErrorNumber error = present->getConnection().copy(connection)) return error;
    if (ErrorNumber error = connection.setConnectionString(connectText)) return error;
    if (!driverName.empty() || !present->needsConnection()) connection.setDllName(driverName);
    const bool isInFile = !dataFile.empty() && connection.connection()->isFileConnection();
    if (isInFile) {
        connection.changeProperty(property_name::dataFile,
                                  [&] { connection.setProperty(property_name::dataFile, dataFile); });
    }
    QETablePtr newTable;
    if (isSameEngineName(connection.getDllName(), queryFileDriver)) {
        if (ErrorNumber error = readTableOfQueryFile(*present, connection, dataFile, *this, newTable))
            return error;
        return replaceTable(oldTable, newTable, {});
    }
    connection = ownEquivalentOf(connection);
    // Sets the path again, because `ownEquivalentOf` may return a connection that names the same file by
    // another path, which the report would then save.
    if (isInFile) connection.setProperty(property_name::dataFile, dataFile);
    if (ErrorNumber error = connection.connect()) return error;
    // Ignores the name if it is only the path of the file.
    const bool isNamed = !tableName.empty() && !(isInFile && tableName == dataFile);
    const CString& name = isNamed ? tableName : oldTable->name;
    if (!oldTable->commandText.empty() && name == oldTable->name) {
        newTable = oldTable->clone();
        newTable->connection = connection.connection();
    } else if (ErrorNumber error = connection.findTable(name, oldTable->kind, newTable)) {
        return error;
    }
    return replaceTable(oldTable, newTable, {});
}

ErrorNumber DBDatabaseDefinition::setDataSource(std::size_t index, IUnknown& dataObject) {
    if (index >= tables_.size()) return setError(errors::tableNotFound);
    const QETablePtr oldTable = tables_[index]->table();
    QEObjectRef connection;
    QETablePtr newTable;
    if (ErrorNumber error = QEObjectRef::create(this, connection)) return error;
    if (ErrorNumber error = createDataObjectTable(connection, oldTable->name, dataObject, newTable))
        return error;
    const bool sharesNoName =
        !oldTable->fields.empty() && std::ranges::none_of(oldTable->fields, [&](const QEField& field) {
            return newTable->findField(field.name);
        });
    const bool byPosition = sharesNoName || getDatabaseOptions().mapFieldsByOrdinalForAttachedRecordset;
    adoptMomentTypes(QETableRef(oldTable, this), QETableRef(newTable, this), byPosition);
    return replaceTable(oldTable, newTable,
                        {.updateSubreports = true, .byPosition = byPosition, .isAttachedRecordset = true});
}

struct DBDatabaseDefinition::Replacement {
    ObservedPtr<DBDatabaseDefinition> database;
    QETablePtr oldTable;
    FieldMapping mapping;
};

ErrorNumber DBDatabaseDefinition::replaceTable(const QETablePtr& oldTable, const QETablePtr& newTable,
                                               const ReplaceOptions& options) {
    // Does everything that can fail before any report is changed.
    std::vector<Replacement> replacements;
    if (ErrorNumber error = prepareReplacement(oldTable, newTable, options, replacements)) return error;
    // Looks again, because a host that was asked about the fields may have removed the table.
    if (findTableIndex(oldTable) < 0) return setError(errors::tableNotFound, errors::none, oldTable->alias);
    // Prevents hosts from deleting the reports when they are notified of deleted fields.
    const RDReportDocument::Operation operation(document_);
    ErrorNumber error;
    for (const Replacement& each : replacements) {
        if (!each.database) continue;
        if (ErrorNumber failed = each.database->apply(each, options)) error = failed;
    }
    return error;
}

ErrorNumber DBDatabaseDefinition::prepareReplacement(QETablePtr oldTable, const QETablePtr& newTable,
                                                     const ReplaceOptions& options,
                                                     std::vector<Replacement>& replacements) {
    if (!newTable || findTableIndex(oldTable) < 0) return setError(errors::notSupported);
    if (hostClauses.from.changed && !isSameEngineName(oldTable->name, newTable->name)) {
        return setError(errors::engineError, errors::none,
                        u"The report's SQLQueryString has its own FROM, and would still read " +
                            oldTable->name + u". First set an SQLQueryString with the report's tables.");
    }
    const QETableRef replacement(newTable->clone(), this);
    replacement.table()->alias = oldTable->alias;
    const DatabaseOptionSettings& settings = getDatabaseOptions();
    if ((replacement.isStoredProcedure() && !settings.verifyStoredProceduresOnSetLocation) ||
        (options.isAttachedRecordset && settings.dontVerifyAttachedRecordset)) {
        copyFieldDefinitions(*oldTable, *replacement.table());
    } else {
        if (ErrorNumber error = openTableConnection(replacement)) return error;
        if (ErrorNumber error = describeTable(*replacement.table())) return error;
    }
    FieldMapping mapping(QETableRef(oldTable, this), replacement);
    if (options.byPosition) {
        mapFieldsByPosition(mapping);
    } else if (ErrorNumber error = mapFieldsByName(fieldsToMap(oldTable), mapping)) {
        return error;
    }
    if (ErrorNumber error = checkCountedOrder(mapping)) return error;
    replacements.push_back({this, oldTable, std::move(mapping)});
    return options.updateSubreports ? prepareSubreports(*oldTable, newTable, options, replacements)
                                    : errors::none;
}

ErrorNumber DBDatabaseDefinition::prepareSubreports(const QETable& oldTable, const QETablePtr& newTable,
                                                    const ReplaceOptions& options,
                                                    std::vector<Replacement>& replacements) {
    for (const CZDoc* child : document_.subdocuments()) {
        const RDReportDefinition* subreport = static_cast<const RDReportDocument*>(child)->reportDefinition();
        DBDatabaseDefinition* database = subreport ? of(*subreport) : nullptr;
        const QETableRef* table = database ? database->findTableByAlias(oldTable.alias) : nullptr;
        if (!table || !readsSame(*table->table(), oldTable)) continue;
        const QEObjectRef own(oldTable.connection, this);
        own.passReport();
        table->getConnection().passReport();
        const QEObjectRef connection = table->getConnection();
        const bool isAlike = logOnMatchMode() == QEMatchMode::anyUser
                                 ? connection.hasSamePlace(own)
                                 : connection.isEquivalentConnection(own);
        if (!isAlike) continue;
        if (ErrorNumber error = database->prepareReplacement(table->table(), newTable, options, replacements))
            return error;
    }
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::apply(const Replacement& replacement, const ReplaceOptions& options) {
    const LONG index = findTableIndex(replacement.oldTable);
    if (index < 0) return errors::none;
    const bool isOutermost = !report().isChangingStructure();
    report().beginChangingReportStructure();
    tables_[static_cast<std::size_t>(index)]->replaceTable(replacement.mapping.newTable.table());
    applyMapping(replacement.oldTable, replacement.mapping, !options.byPosition);
    const ErrorNumber error = refreshProcedureParameters();
    // Ignores formulas that no longer compile, because the next run reports them.
    if (isOutermost) report().endChangingReportStructure(true).ignore();
    return error;
}

}  // namespace varnock
