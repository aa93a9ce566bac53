// The logon values of a connection, and where its rows come from.
#include "database/connections/connection_ref.h"
#include "database/definition/database_definition.h"
#include "foundation/files/named_files.h"
#include "foundation/files/path_text.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

constexpr TextView serverNames[] = {property_name::dictionaryLocation,
                                    property_name::serverName,
                                    u"DSN",
                                    u"FILEDSN",
                                    u"Data Source",
                                    u"Server",
                                    u"Servername",
                                    u"Database Name",
                                    u"Repository Object Name"};
// The properties from which hosts read the database's name. The engine's drivers accept only some of them.
constexpr TextView databaseNames[] = {
    property_name::databaseName, u"DBQ",           u"Database",      u"Location", u"DB",
    u"Initial Catalog",          u"Database Name", u"Repository URI"};
constexpr TextView fileNames[] = {property_name::dataFile, property_name::serverName, u"Data Source"};

// Whether the property is a user name or a secret.
bool isOfLogon(const QEPropertyPtr& property) {
    return property->isSecret() || isAmong(property_name::userNames, property->name);
}

bool isOfPlace(const QEPropertyPtr& property) {
    return isAmong(serverNames, property->name) || isAmong(databaseNames, property->name) ||
           isSameEngineName(property_name::dataFile, property->name);
}

}  // namespace

LogOnInfo QEObjectRef::readLogOnInfo() const {
    using namespace property_name;
    LogOnInfo info;
    info.serverName = getProperties()->firstText(serverNames);
    info.databaseName = getProperties()->firstText(databaseNames);
    info.userId = getProperties()->firstText(userNames);
    if (info.serverName.empty()) info.serverName = info.databaseName;
    info.password = getProperty(password);
    return info;
}

CString QEObjectRef::getOrigin() const {
    using namespace property_name;
    const CString file = connection_->isFileConnection() ? getProperty(dataFile) : CString();
    if (!file.empty()) return file;
    const LogOnInfo info = readLogOnInfo();
    CString origin = info.serverName + u"\n" + info.databaseName + u"\n" +
                     fromUtf8(std::to_string(connection_->readersNumber()));
    for (const QEPropertyPtr& property : getProperties()->items) {
        const CString text = property->text();
        const auto isNamed = [&](TextView name) { return isSameEngineName(name, property->name); };
        // Leaves out properties that only repeat the server's or the database's name: a logon may add them,
        // but the rows still come from the same place.
        if (text.empty() || text == info.serverName || text == info.databaseName || isNamed(serverType) ||
            isNamed(sessionUserId))
            continue;
        origin += u"\n" + property->name + u"=" + text;
    }
    return origin;
}

// Also copies settings that a host has made, because the rows that a user gets may depend on them.
void QEObjectRef::copyLogonOf(const QEObjectRef& other, const QEObjectRef* former) const {
    std::vector<QEPropertyPtr>& own = getProperties()->items;
    const std::vector<QEPropertyPtr>& others = other.getProperties()->items;
    const auto isSetIn = [](const QEObjectRef& connection, TextView name) {
        const QEProperty* const property = connection.getProperties()->find(name);
        return property && !property->isFromFile();
    };
    const auto isTaken = [&](const QEPropertyPtr& one) {
        if (isOfLogon(one) || (former && isOfPlace(one))) return true;
        return former ? other.getProperty(one->name) != former->getProperty(one->name)
                      : isSetIn(other, one->name) && !isSetIn(*this, one->name);
    };
    std::vector<QEPropertyPtr> now;
    std::ranges::remove_copy_if(own, std::back_inserter(now), isTaken);
    for (const QEPropertyPtr& property : others) {
        if (isTaken(property)) now.emplace_back(new QEProperty(*property));
    }
    own = std::move(now);
}

void QEObjectRef::writeLogOnInfo(const LogOnInfo& info, bool writeEmptyPassword) {
    using namespace property_name;
    if (getProperty(serverType).empty()) setServerType(getDescriptiveName());
    const bool readsFile = connection_->isFileConnection();
    // If the connection reads a file, hosts pass the file's name as that of the server or, if that is empty,
    // of the database.
    const CString& place = readsFile && info.serverName.empty() ? info.databaseName : info.serverName;
    if (!readsFile || !isForOthers(info, place)) {
        if (!place.empty() && place != getProperty(dictionaryLocation))
            moveTo(place, !info.serverName.empty());
        if (!info.databaseName.empty()) setProperty(databaseName, info.databaseName);
    } else if (!getProperty(dataFile).empty()) {
        // Stores these names, which are meant for tables on a server, only if the property "Data File" names
        // this connection's file. Otherwise they would be taken for the file's name.
        if (!info.serverName.empty()) setProperty(serverName, info.serverName);
        if (!info.databaseName.empty()) setProperty(databaseName, info.databaseName);
    }
    if (!info.userId.empty()) setProperty(userId, info.userId);
    // Deletes the password under all of its names.
    if (info.password.empty() && writeEmptyPassword) clearSecretProperties();
    if (!info.password.empty() || writeEmptyPassword) setProperty(password, info.password, true);
}

// Whether the host's logon is meant for tables on a server, and not for this connection, which reads a file.
// Hosts often pass the same logon to all tables.
bool QEObjectRef::isForOthers(const LogOnInfo& info, const CString& place) const {
    const LogOnInfo present = readLogOnInfo();
    const bool isLogon = (!info.serverName.empty() && !info.databaseName.empty()) || !info.userId.empty() ||
                         !info.password.empty();
    // If a host passes only a name, it is that of another file, unless the connection already has this name:
    // hosts often pass back what they have read.
    const bool mayBeServer = isLogon || place == present.serverName || place == present.databaseName;
    return !place.empty() && mayBeServer && !namesFile(place) && !leavesFileFor(place);
}

void QEObjectRef::moveTo(const CString& place, bool isServer) {
    using namespace property_name;
    // Sets "Data File" only if the connection already has this property. A new one would override names that
    // are set later.
    const TextView name = isServer || !getProperties()->find(dataFile) ? serverName : dataFile;
    const auto change = [&] { setProperty(name, place); };
    // Changes no related properties if a host passes back what it has read as the server's name. For a
    // connection without a server, that is the name of the database (see `readLogOnInfo`).
    if (isServer && place == readLogOnInfo().serverName) return change();
    changeProperty(name, change);
}

// Whether the text is the name of a file, even of a missing one. If a file's name were taken for a server's,
// the table would continue to read its old file.
bool QEObjectRef::namesFile(const CString& text) const {
    const PathParts parts = splitPath(text);
    const auto isOne = [&](TextView extension) { return isSameEngineName(parts.extension, extension); };
    return (parts.found & (path_part::drive | path_part::folder)) || isOne(u".db") || isOne(u".sqlite") ||
           isOne(u".sqlite3") || isOne(splitPath(getDatabaseText()).extension) ||
           fileExists((definition_ ? definition_->reportPath() : CString()) + text);
}

// Whether the connection would use this server instead of its file. Only drivers for servers can do so.
bool QEObjectRef::leavesFileFor(const CString& server) const {
    QEObjectRef moved;
    if (copy(moved)) return false;
    moved.moveTo(server, true);
    return !moved.connection_->isFileConnection();
}

void QEObjectRef::changeProperty(TextView name, const std::function<void()>& change) {
    const bool wasFile = connection_->isFileConnection();
    const CString former = getProperty(name);
    change();
    const CString now = getProperty(name);
    if (now.empty()) return;
    if (wasFile)
        followFile(name, former, now);
    else
        followServer(name, former, now);
}

// Sets the properties in `names`, except `changed`, if they have a value. Doesn't add missing ones, because
// the connection would then seem to lead to another database.
void QEObjectRef::setNamesakes(std::span<const TextView> names, TextView changed, const CString& value) {
    for (const TextView name : names) {
        QEProperty* const property = isSameEngineName(name, changed) ? nullptr : getProperties()->find(name);
        if (property && !property->text().empty()) property->setValue(Variant(value));
    }
}

// Updates the properties that mean the same as the changed one, because an old value there could override the
// new one.
void QEObjectRef::followServer(TextView changed, const CString& former, const CString& now) {
    using namespace property_name;
    const std::span<const TextView> servers = getProperties()->namesOfServer();
    for (const std::span<const TextView> names :
         {std::span<const TextView>(userNames), std::span<const TextView>(passwordNames),
          std::span<const TextView>(databaseNames), servers}) {
        if (isAmong(names, changed)) setNamesakes(names, changed, now);
    }
    // Replaces the server's name by the new file's, because the engine ignores a file if a server is named
    // too.
    if (isSameEngineName(changed, dataFile) && now != former) setNamesakes(servers, changed, now);
}

void QEObjectRef::followFile(TextView changed, const CString& former, const CString& now) {
    using namespace property_name;
    if (now == former) return;
    // Deletes the file's path if the new driver is for a server, because the path could be taken for the
    // server's name.
    if (isSameEngineName(changed, u"Driver") && now.findNoCase(u"sqlite") < 0) {
        const CString file = getProperties()->firstText(fileNames);
        if (getDllName().empty()) setDllName(u"sqlite");
        for (const QEPropertyPtr& property : getProperties()->items) {
            if (!file.empty() && property->text() == file) property->setValue({});
        }
        return;
    }
    // Updates the server's name and "Data File", which can both name the file, if one of them has changed or
    // if another property now names a data source or file. Otherwise, the connection could still read the old
    // file, or take its name for a server's.
    constexpr TextView namesOfFile[] = {serverName, dataFile};
    if (!isAmong(namesOfFile, changed) && !isAmong(sourceNames, changed) &&
        !(isAmong(databaseNames, changed) && namesFile(now))) {
        return;
    }
    setNamesakes(namesOfFile, changed, now);
    if (former.empty()) return;
    // Replaces the old file's path in other properties, too. If the old value is a name without a folder or
    // extension, replaces it only in `databaseName`, because elsewhere it may name a database on a server.
    const bool isForAll =
        splitPath(former).found & (path_part::drive | path_part::folder | path_part::extension);
    for (const QEPropertyPtr& property : getProperties()->items) {
        const bool follows =
            isSameEngineName(databaseName, property->name) || (isForAll && !isOfLogon(property));
        if (follows && property->text() == former) property->setValue(Variant(now));
    }
}

void QEObjectRef::setSessionInfo(TextView userId, TextView password) {
    setProperty(property_name::sessionUserId, userId);
    setProperty(property_name::sessionPassword, password, true);
}

}  // namespace varnock
