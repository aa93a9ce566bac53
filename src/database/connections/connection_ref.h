// A connection of the query engine as the library uses it: its logon values, opening and closing.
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
    bool tolerateFailure = false;  // a refused logon isn't an error; the connection stays closed
};

// A connection of the query engine, and the report database that uses it, if any. Cheap to copy.
class QEObjectRef {
public:
    QEObjectRef() = default;
    explicit QEObjectRef(QEConnectionPtr connection, const DBDatabaseDefinition* definition = nullptr)
        : connection_(std::move(connection)), definition_(definition) {}
    // Creates a connection without driver or properties.
    static ErrorNumber create(const DBDatabaseDefinition* definition, QEObjectRef& made);
    // Copies the connection, so that the copy can be changed independently.
    ErrorNumber copy(QEObjectRef& made) const;

    const QEConnectionPtr& connection() const noexcept { return connection_; }
    // Whether both connections have the same database and settings. Their logons may differ.
    bool hasSamePlace(const QEObjectRef& one) const { return connection_->hasSamePlace(*one.connection_); }
    bool isEquivalentConnection(const QEObjectRef& one) const {
        return connection_->isEquivalent(*one.connection_);
    }
    // Whether a report would save both connections in the same way. Unlike `isEquivalentConnection`, returns
    // false if they name one file by different paths, or if a host has logged on to only one of them.
    bool isWrittenAs(const QEObjectRef& other) const;

    CString getDllName() const { return connection_->driverName(); }
    void setDllName(TextView name) { connection_->setDriverName(name); }
    CString getDescriptiveName() const { return connection_->descriptiveName(); }
    CString getDatabaseText() const { return connection_->databaseText(); }
    // Returns the connection string without passwords.
    CString getConnectionString() const { return connection_->connectionString(); }
    ErrorNumber setConnectionString(TextView text);

    // --- Properties. Missing ones are empty texts. For whole sets see property_collection.h.
    QEPropertySetPtr getProperties() const { return &connection_->properties(); }
    CString getProperty(TextView name) const { return connection_->properties().text(name); }
    void setProperty(TextView name, TextView value, bool secret = false);
    void clearSecretProperties();

    LogOnInfo readLogOnInfo() const;
    // Returns a text that identifies where the rows come from: it is the same for the same database and user.
    CString getOrigin() const;
    // Copies the user and the passwords of `other`. Without `former`, also copies the settings that a host
    // has made in `other` but not here. `former` is an earlier state of `other`: with it, copies the location
    // of the database and all settings that have changed since then.
    void copyLogonOf(const QEObjectRef& other, const QEObjectRef* former = nullptr) const;
    // Sets the values that aren't empty. With `writeEmptyPassword`, an empty password deletes the current
    // one.
    void writeLogOnInfo(const LogOnInfo& info, bool writeEmptyPassword = false);
    // Calls `change`, which sets the named property, and then updates properties that are other names for the
    // same thing, such as a user or a file.
    void changeProperty(TextView name, const std::function<void()>& change);
    void setServerType(TextView type) { setProperty(property_name::serverType, type); }
    CString getSessionUserId() const { return getProperty(property_name::sessionUserId); }
    void setSessionInfo(TextView userId, TextView password);

    // --- What the database can do. All but `getInfoProperty` return false if that isn't known.
    ErrorNumber getInfoProperty(TextView name, bool& value) const;
    bool supportsExpressions() const { return says(u"Expressions Supported"); }
    bool canHandleParameterizedCommand() const { return says(u"Can Handle Parameterized Command"); }
    bool canShowSqlQuery() const { return says(u"Can Show Sql Query"); }

    // Puts the name of a table or column in the quotation marks that the database uses. If these aren't known
    // while the connection is closed, leaves plain words as they are and puts other names in double quotes.
    CString quoteName(TextView name) const;

    // --- Opening. Shares the live link of a matching open connection if there is one.
    ErrorNumber connect(const LogOnOptions& options = {}, bool* prompted = nullptr);
    ErrorNumber logOn(const LogOnOptions& options, bool& prompted);
    ErrorNumber testConnectivity(bool closeAfter);
    bool isOpen() const { return connection_->isOpen(); }
    void close(bool clearSecrets = false);
    // Tells the connection which report uses it, and in which folder relative paths start.
    void passReport() const;
    // If the database is a file with a relative path, puts `folder` before the path.
    void completePath(TextView folder) const;

    // The connection must be open. See QEConnection::findTable.
    ErrorNumber findTable(const CString& name, QETableKind wanted, QETablePtr& table) const;

private:
    // --- Steps of `writeLogOnInfo`. `place` is the server or the file that `info` names.
    bool isForOthers(const LogOnInfo& info, const CString& place) const;
    void moveTo(const CString& place, bool isServer);
    bool namesFile(const CString& text) const;
    bool leavesFileFor(const CString& server) const;

    // --- Steps of `changeProperty`: update properties that had the old value or would override the new.
    void followServer(TextView changed, const CString& former, const CString& now);
    void followFile(TextView changed, const CString& former, const CString& now);
    void setNamesakes(std::span<const TextView> names, TextView changed, const CString& value);

    bool says(TextView name) const;
    // Opens the connection with a matching logon of another connection, or else with its own.
    HRESULT open(QEEngine& engine) const;
    ErrorNumber logOnWithSheet(QEEngine& engine, HRESULT failure, bool tolerateFailure, bool& prompted);

    QEConnectionPtr connection_;
    const DBDatabaseDefinition* definition_ = nullptr;
};

// If set, only connections with the same user and password share a logon. Applies to the whole process.
void setMatchLogOnInfo(bool on) noexcept;
QEMatchMode logOnMatchMode() noexcept;

enum class LogonSheetAnswer { accepted = 1, cancelled = 2, notShown = 3, nobodyThere };
// Shows a dialog in which the user completes the connection's properties. If there is no dialog or nobody can
// see it (`nobodyThere`), the caller gets the error of the failed logon.
Hook<LogonSheetAnswer(QEConnection&)>& logonSheetHook();

}  // namespace varnock
