#include "database/tables/source_tables.h"

#include "database/engine/engine_errors.h"
#include "foundation/errors/error_chain.h"
#include "platform/com/dispatch.h"

namespace varnock {

ErrorNumber createDataObjectTable(const QEObjectRef& connection, const CString& name, IUnknown& dataObject,
                                  QETablePtr& table) {
    const CountedPtr<IDispatch> rows = queryInterface<IDispatch>(&dataObject);
    if (!rows) return setError(errors::dataObjectNotOpened);
    return reportQueryEngineError(
        connection.connection()->createTableFromRows(name.empty() ? CString(u"ado") : name, *rows, table));
}

ErrorNumber tablesOfSource(const QEObjectRef& connection, const QESourceDescription& source,
                           std::vector<QETablePtr>& tables) {
    if (source.kind != QETableKind::command) {
        if (source.tableName.empty())
            return reportQueryEngineError(connection.connection()->listTables(tables));
        return connection.findTable(source.tableName, source.kind, tables.emplace_back());
    }
    const CString& name = source.tableName.empty() ? source.alias : source.tableName;
    if (source.commandText.empty())
        return createDataObjectTable(connection, name, *source.dataObject, tables.emplace_back());
    if (name.empty()) return setError(errors::notSupported);
    return reportQueryEngineError(
        connection.connection()->createCommand(name, source.commandText, tables.emplace_back()));
}

}  // namespace varnock
