#include "database/connections/server_logon.h"

#include "database/connections/driver_words.h"
#include "database/connections/property_collection.h"
#include "database/engine/engine_errors.h"
#include "database/engine/session_cache.h"
#include "foundation/errors/error_chain.h"
#include "foundation/files/path_text.h"
#include "foundation/text/quoted_text.h"

namespace varnock {

namespace {

ErrorNumber makeLogonConnection(const ServerLogon& logon, QEObjectRef& connection, CString& driverWord) {
    driverWord = serverTypeToDriverWord(logon.driverName);
    if (driverWord.empty()) driverWord = serverTypeToDriverWord(logon.serverType);
    if (driverWord.empty()) return setError(errors::notSupported);
    if (ErrorNumber error = QEObjectRef::create(nullptr, connection)) return error;
    connection.setDllName(driverWord);
    return connection.setConnectionString(logon.connectionText);
}

}  // namespace

ErrorNumber logOnServer(ServerLogon& logon) {
    QEObjectRef connection;
    CString driverWord;
    if (ErrorNumber error = makeLogonConnection(logon, connection, driverWord)) return error;
    const bool hasOwnType = !logon.serverType.empty() && logon.serverType != driverWord;
    const TextView serverType = hasOwnType ? logon.serverType.view() : impliedServerType(logon.driverName);
    if (!serverType.empty()) connection.setServerType(serverType);
    connection.writeLogOnInfo(logon.info);
    if (ErrorNumber error = connection.connect({.keepInCache = true})) return error;
    logon.info = connection.readLogOnInfo();
    logon.connectionText = connection.getConnectionString();
    return errors::none;
}

ErrorNumber logOnServerWithPrivateInfo(const CString& driverName, std::int64_t connectionHandle) {
    ServerLogon logon;
    logon.driverName = driverName;
    QEObjectRef connection;
    CString driverWord;
    if (ErrorNumber error = makeLogonConnection(logon, connection, driverWord)) return error;
    Variant handle;
    handle.vt = VT_I8;
    handle.i8 = connectionHandle;
    setCollectionProperty(*connection.getProperties(), property_name::connectionHandle, handle);
    return connection.connect({.keepInCache = true});
}

ErrorNumber logOffServer(const ServerLogon& logon) {
    QEObjectRef connection;
    CString driverWord;
    if (ErrorNumber error = makeLogonConnection(logon, connection, driverWord)) return error;
    connection.writeLogOnInfo(logon.info);
    DBSessionCache* cache = nullptr;
    QEEnginePtr engine;
    if (ErrorNumber error = getSessionCache(cache)) return error;
    if (ErrorNumber error = cache->getQueryEngine(engine)) return error;
    if (!engine->closeMatchingConnections(*connection.connection(), logOnMatchMode()))
        return setError(errors::noMatchingConnection);
    // Also removes the logon's connection, with its password, from the cache.
    cache->forgetClosedConnections();
    return errors::none;
}

CString connectionSetting(TextView name, TextView value) {
    const bool isPlain =
        value.find_first_of(u";\"{}") == TextView::npos && trimmed(value).size() == value.size();
    return CString(name) + u"=" + (isPlain ? CString(value) : CZQuotedText().quote(value));
}

CString buildServerLogonString(const ServerLogon& logon, const CString& location, bool isStoredProcedure,
                               IUnknown* dataObject, QESourceDescription& source) {
    source.kind = dataObject          ? QETableKind::command
                  : isStoredProcedure ? QETableKind::procedure
                                      : QETableKind::table;
    source.tableName = location;
    source.dataObject = dataObject;

    CString text = logon.connectionText.empty() ? CString() : logon.connectionText + u";";
    const std::pair<TextView, const CString&> settings[] = {
        {property_name::serverType, logon.serverType},
        {property_name::serverName, logon.info.serverName},
        {property_name::databaseName, logon.info.databaseName},
        {property_name::userId, logon.info.userId},
        {property_name::password, logon.info.password}};
    for (const auto& [name, value] : settings) {
        if (!value.empty()) text += connectionSetting(name, value) + u";";
    }
    return text;
}

CString buildDataFileLogonString(const CString& path, const CString& location, QESourceDescription& source) {
    const bool isBareName =
        !(splitPath(path).found & (path_part::drive | path_part::folder | path_part::extension));
    source.kind = QETableKind::table;
    source.alias = source.tableName = location.empty() && isBareName ? path : location;
    source.isDataFile = true;
    return connectionSetting(property_name::dataFile, path);
}

}  // namespace varnock
