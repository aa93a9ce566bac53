// What the library does with a connection of the query engine: its logon values, opening and closing.
#pragma once

#include <functional>
#include <span>

#include "database/engine/engine_connection.h"
#include "foundation/errors/error_number.h"
#include "platform/base/hook.h"

namespace varnock {

class DBDatabaseDefinition;
class QEEngine;
class QETableRef;

struct LogOnInfo {
    CString serverName;
    CString databaseName;
    CString userId;
    CString password;
};

struct LogOnOptions {
    bool prompt = false;           // the logon sheet is shown when a silent attempt fails
    bool keepInCache = false;      // later reports may use the connection
    bool tolerateFailure = false;  // a refused logon is no error; the connection stays closed
};

// A connection, and the report database that it serves, if any. Cheap to copy.
class QEObjectRef {
public:
    QEObjectRef() = default;
    explicit QEObjectRef(QEConnectionPtr connection, const DBDatabaseDefinition* definition = nullptr)
        : connection_(std::move(connection)), definition_(definition) {}
    // A new connection without driver or properties.
    static ErrorNumber create(const DBDatabaseDefinition* definition, QEObjectRef& made);
    // A copy of the connection, which can be changed by itself.
    ErrorNumber copy(QEObjectRef& made) const;

    const QEConnectionPtr& connection() const noexcept { return connection_; }
    // See QEConnection.
    bool hasSamePlace(const QEObjectRef& one) const { return connection_->hasSamePlace(*one.connection_); }
    bool isEquivalentConnection(const QEObjectRef& one) const {
        return connection_->isEquivalent(*one.connection_);
    }
    // Also by the same path to its file, which a report keeps when it is saved elsewhere, and for the same
    // reader.
    bool isWrittenAs(const QEObjectRef& other) const;

    CString getDllName() const { return connection_->driverName(); }
    void setDllName(TextView name) { connection_->setDriverName(name); }
    CString getDescriptiveName() const { return connection_->descriptiveName(); }
    CString getDatabaseText() const { return connection_->databaseText(); }
    // Without passwords.
    CString getConnectionString() const { return connection_->connectionString(); }
    ErrorNumber setConnectionString(TextView text);

    // --- Properties; one that is missing is an empty text. For whole sets see property_collection.h.
    QEPropertySetPtr getProperties() const { return &connection_->properties(); }
    CString getProperty(TextView name) const { return connection_->properties().text(name); }
    void setProperty(TextView name, TextView value, bool secret = false);
    void clearSecretProperties();

    LogOnInfo readLogOnInfo() const;
    // Where its rows come from: a text that is the same for the same place and user.
    CString getOrigin() const;
    // The user with the passwords, and what a host has set besides, unless it has set that here, too. With
    // `former`, from which `other` has changed, also its place and whatever else has changed there.
    void takeLogonOf(const QEObjectRef& other, const QEObjectRef* former = nullptr) const;
    // Empty texts leave the present values.
    void writeLogOnInfo(const LogOnInfo& info, bool writeEmptyPassword = false);
    // Changes the named property. Where the same thing has other names, too, such as a user or a file, the
    // new value counts for all.
    void changeProperty(TextView name, const std::function<void()>& change);
    void setServerType(TextView type) { setProperty(property_name::serverType, type); }
    CString getSessionUserId() const { return getProperty(property_name::sessionUserId); }
    void setSessionInfo(TextView userId, TextView password);

    // --- What the database can do; the short forms answer no when that can't be told.
    ErrorNumber getInfoProperty(TextView name, bool& value) const;
    bool supportsExpressions() const { return says(u"Expressions Supported"); }
    bool canHandleParameterizedCommand() const { return says(u"Can Handle Parameterized Command"); }
    bool canShowSqlQuery() const { return says(u"Can Show Sql Query"); }

    // As SQL names a table or column. While the connection is closed, its marks aren't known: a word has none
    // then, and other names have those of most databases.
    CString quoteName(TextView name) const;

    // --- Opening takes a share of a matching open connection where there is one.
    ErrorNumber connect(const LogOnOptions& options = {}, bool* prompted = nullptr);
    ErrorNumber logOn(const LogOnOptions& options, bool& prompted);
    ErrorNumber testConnectivity(bool closeAfter);
    bool isOpen() const { return connection_->isOpen(); }
    void close(bool clearSecrets = false);
    // Tells the connection which report it serves, and where relative paths start.
    void passReport() const;
    // Where the database is a file with a relative path, that is completed with the folder.
    void completePath(TextView folder) const;

    // The connection must be open. See QEConnection::findTable.
    ErrorNumber findTable(const CString& name, QETableKind wanted, QETablePtr& table) const;

private:
    // --- For `writeLogOnInfo`. `place`: the server or the file that `info` names.
    bool isForOthers(const LogOnInfo& info, const CString& place) const;
    void moveTo(const CString& place, bool isServer);
    bool namesFile(const CString& text) const;
    bool leavesFileFor(const CString& server) const;

    // --- For `changeProperty`: what else had the former value, or would count in place of the new one.
    void followServer(TextView changed, const CString& former, const CString& now);
    void followFile(TextView changed, const CString& former, const CString& now);
    void setNamesakes(std::span<const TextView> names, TextView changed, const CString& value);

    bool says(TextView name) const;
    // By a logon that others have, or its own.
    HRESULT open(QEEngine& engine) const;
    ErrorNumber logOnWithSheet(QEEngine& engine, HRESULT failure, bool tolerateFailure, bool& prompted);

    QEConnectionPtr connection_;
    const DBDatabaseDefinition* definition_ = nullptr;
};

// Set: only connections with the same user and password share a logon. Holds for the process.
void setMatchLogOnInfo(bool on) noexcept;
QEMatchMode logOnMatchMode() noexcept;

enum class LogonSheetAnswer { accepted = 1, cancelled = 2, notShown = 3, nobodyThere };
// Lets the user fill the connection's properties. Without a sheet or a user the logon's own error is
// reported.
Hook<LogonSheetAnswer(QEConnection&)>& logonSheetHook();

}  // namespace varnock
