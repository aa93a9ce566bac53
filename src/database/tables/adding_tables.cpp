// Adds tables, stored procedures, SQL commands and objects with a host's own rows to a report.
#include "database/connections/driver_words.h"
#include "database/definition/database_definition.h"
#include "database/tables/source_tables.h"
#include "database/tables/table_aliases.h"
#include "foundation/errors/error_chain.h"
#include "rows/parameters/prompting_value.h"

namespace varnock {

ErrorNumber DBDatabaseDefinition::addTableFromDescription(const CString& driverName,
                                                          const CString& connectionText,
                                                          const QESourceDescription& source,
                                                          const TableValueSource& values) {
    QEObjectRef connection;
    if (ErrorNumber error = QEObjectRef::create(this, connection)) return error;
    if (ErrorNumber error = connection.setConnectionString(connectionText)) return error;
    CString word = serverTypeToDriverWord(driverName);
    if (word.empty()) word = serverTypeToDriverWord(connection.getProperty(property_name::serverType));
    connection.setDllName(word.empty() ? driverName : word);
    if (const TextView serverType = impliedServerType(driverName); !serverType.empty())
        connection.setServerType(serverType);
    return addDescribedTable(connection, source, values);
}

ErrorNumber DBDatabaseDefinition::addDescribedTable(QEObjectRef connection, const QESourceDescription& source,
                                                    const TableValueSource& values) {
    if (!source.isComplete() || !connection.connection()) return setError(errors::notSupported);
    if (source.kind != QETableKind::command || !source.commandText.empty()) {
        connection = ownEquivalentOf(connection);
        if (ErrorNumber error = connection.connect({.keepInCache = true})) return error;
    }
    std::vector<QETablePtr> tables;
    if (ErrorNumber error = tablesOfSource(connection, source, tables)) return error;
    for (const QETablePtr& table : tables) {
        // Makes the alias valid now, because the first verification would otherwise change it, and the host
        // may use it before.
        table->alias = makeValidAlias(source.alias.empty() || tables.size() > 1 ? table->name : source.alias);
        if (ErrorNumber error = addTable(table, values)) return error;
    }
    return errors::none;
}

ErrorNumber DBDatabaseDefinition::addTable(QETablePtr table, const TableValueSource& values) {
    if (ErrorNumber error = openTableConnection(QETableRef(table, this))) return error;
    if (findTableByAlias(table->alias)) table->alias = makeUniqueAlias(table->alias);
    insertTable(table);
    ErrorNumber error = refreshProcedureParameters();
    ParameterValueList given;
    if (!error && fieldManager())
        error = collectProcedureValues(document_, *fieldManager(), *table, values, given);
    if (!error && !given.empty()) parameterSets.replace(table->alias, std::move(given));
    if (!error) error = describeTable(*table);
    if (!error) return errors::none;
    const CZErrorInfoPtr reason = ensureCurrentError(error);
    removeTable(table->alias, true).ignore();
    return setCurrentError(reason);
}

ErrorNumber DBDatabaseDefinition::describeTable(QETable& table) const {
    QEArguments arguments;
    QETableChanges changes;
    if (ErrorNumber error = parameterSets.argumentsFor(table, nullptr, arguments)) return error;
    if (ErrorNumber error = reportQueryEngineError(table.connection->checkTable(table, arguments, changes)))
        return error;
    return changes.notFound ? setError(errors::tableNotFound, errors::none, table.location()) : errors::none;
}

}  // namespace varnock
