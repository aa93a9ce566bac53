// A connection to one database. Calls that fail return a negative result and store the reason in the thread's
// error object (engine_results.h).
#pragma once

#include <optional>

#include "database/engine/engine_properties.h"
#include "database/engine/engine_value.h"

namespace varnock {

class IDispatch;
class QETable;
enum class QETableKind : LONG;
using QETablePtr = CountedPtr<QETable>;

// The values of one parameter of a table: none for null, several for a list.
struct QEArgument {
    CString tableAlias;
    CString parameter;
    std::vector<QEValue> values;
};
using QEArguments = std::vector<QEArgument>;

// How a table in the database differs from its earlier description.
struct QETableChanges {
    // Bits of `fields` and `parameters`.
    static constexpr DWORD added = 1;
    static constexpr DWORD missing = 2;
    static constexpr DWORD typeChanged = 4;
    static constexpr DWORD lengthChanged = 8;

    bool notFound = false;
    bool kindChanged = false;
    DWORD fields = 0;
    DWORD parameters = 0;
};

// Which open logons a connection may use: `anyUser` allows those of other users if it has no logon itself,
// `sameLogon` only equal ones.
enum class QEMatchMode { anyUser = 0, sameLogon = 1 };

// The settings of a connection to a database and, while it is open, a live link, which connections with the
// same settings share. A changed property or driver takes effect at the next use.
class QEConnection : public Counted<QEConnection> {
public:
    virtual ~QEConnection() = default;

    // Returns the full name, such as "qvdb_odbc.dll", even if only "odbc" was set.
    virtual CString driverName() const = 0;
    virtual void setDriverName(TextView name) = 0;
    virtual CString descriptiveName() const = 0;
    // Returns the file or the server, as users know it.
    virtual CString databaseText() const = 0;
    // Whether the database is a file, which may be missing.
    virtual bool isFileConnection() const = 0;

    virtual QEPropertySet& properties() = 0;
    // Returns "name=value;name=value", without secrets.
    virtual CString connectionString() const = 0;
    // Replaces all properties. If the text has no password, the current secrets remain. An empty text changes
    // nothing.
    virtual HRESULT setConnectionString(TextView text) = 0;
    // Returns the number of the main report that uses the connection. With 0, the default, the connection
    // logs on for all reports.
    virtual DWORD report() const = 0;
    virtual void setReport(DWORD number) = 0;
    // Sets the folder in which relative paths start.
    virtual void setReportFolder(TextView folder) = 0;
    // Returns the pages and controls of a logon dialog, with copies of the properties.
    virtual QEPropertySetPtr dialogProperties() const = 0;
    // Called when the user has used a page or control of the logon dialog that has this handler. Returns what
    // to change in the dialog, or null.
    virtual QEPropertySetPtr handleLogonRequest(DWORD handler, TextView message,
                                                QEPropertySet& dialogSet) = 0;
    // Returns whether the database has a capability, such as "Can Push Down Sorting". Some capabilities of
    // servers are known only while the connection is open.
    virtual HRESULT getInformation(TextView name, bool& value) = 0;
    // Puts the name of a table or column in the quotation marks that the database uses. Fails if these aren't
    // known while the connection is closed.
    virtual HRESULT quoteName(TextView name, CString& quoted) = 0;

    virtual HRESULT open() = 0;
    // Releases this connection's share of the live link. Open rowsets have their own shares.
    virtual void close() = 0;
    // Called when the connection's report has closed. Ends the session with the server unless it is still
    // used, but keeps the logon for later reports.
    virtual void rest() = 0;
    virtual bool isOpen() const = 0;
    // Whether later connections that match can use this one's logon. This is possible even while its server
    // is lost.
    virtual bool holdsLogon() const = 0;
    // Whether a host has set a password or a user. A user from a report's file doesn't count, because it is
    // only that of the report's designer.
    virtual bool namesReader() const = 0;
    // Returns the user whom the report's file should name as the reader of its records. Returns an empty text
    // if several users may have read them, and no value if the file should name the connection's own user.
    virtual std::optional<CString> readerName() const = 0;
    // Returns a number that identifies who has read records through this connection. It changes when another
    // user reads them, and copies of the connection have the same number.
    virtual DWORD readersNumber() const = 0;
    // Treats the records that `other` has read as read by this connection.
    virtual void takeReadersOf(const QEConnection& other) = 0;
    // Whether this connection would read as the user who has read the report's current records through
    // `former`. If the records came from the report's file, the file names that user.
    virtual bool hasReadersOf(const QEConnection& former, QEMatchMode mode) const = 0;
    // Called before a run. Closes the connection if it would now read as another user or from another
    // database, because its settings or the logon for all reports have changed. Returns whether records that
    // were read through this connection are now out of date. `holdsRecords`: whether the report has records,
    // which may come from its file.
    virtual bool closeForNextReader(QEMatchMode mode, bool holdsRecords) = 0;
    // Whether both connections have the same database and settings. Their logons may differ.
    virtual bool hasSamePlace(const QEConnection& other) const = 0;
    // Whether both connections lead to the same database, so that one logon is meant for both. Their other
    // settings may differ.
    virtual bool hasSameDatabase(const QEConnection& other) const = 0;
    virtual bool hasSameLogon(const QEConnection& other) const = 0;
    bool isEquivalent(const QEConnection& other) const { return hasSamePlace(other) && hasSameLogon(other); }

    // Each call of this and the next function makes new tables, whose fields are missing until `checkTable`
    // is called.
    virtual HRESULT listTables(std::vector<QETablePtr>& tables) = 0;
    // Finds a table of the wanted kind or, if there is none, of another kind. Returns DISP_E_BADINDEX if
    // there is neither.
    virtual HRESULT findTable(TextView name, QETableKind wanted, QETablePtr& table) = 0;
    // Makes a table of one SQL statement, in which each "{?Name}" declares a parameter.
    virtual HRESULT createCommand(TextView name, TextView text, QETablePtr& table) = 0;
    // Makes a table with copies of all rows of a host's object, which has Fields, EOF and MoveNext. From then
    // on, the connection can be used only for these rows.
    virtual HRESULT createTableFromRows(TextView name, IDispatch& rows, QETablePtr& table) = 0;
    // Updates the fields and parameters of a table of this connection from the database.
    virtual HRESULT checkTable(QETable& table, const QEArguments& arguments, QETableChanges& changes) = 0;
};
using QEConnectionPtr = CountedPtr<QEConnection>;

}  // namespace varnock
