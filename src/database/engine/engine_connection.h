// The way to one database. Calls that fail answer a negative result and leave the reason as the thread's
// error object (engine_results.h).
#pragma once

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

// How a table of the database differs from what was known of it.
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

// Whether a connection without a logon of its own may use that of another.
enum class QEMatchMode { anyUser = 0, sameLogon = 1 };

// Open connections with the same settings share one live link to their database. A changed property or driver
// takes effect at the next use.
class QEConnection : public Counted<QEConnection> {
public:
    virtual ~QEConnection() = default;

    // "qvdb_odbc.dll", also when only "odbc" was given.
    virtual CString driverName() const = 0;
    virtual void setDriverName(TextView name) = 0;
    virtual CString descriptiveName() const = 0;
    // The file or the server, as users know it.
    virtual CString databaseText() const = 0;
    // Whether the property "Data File" says where the data is.
    virtual bool isFileConnection() const = 0;

    virtual QEPropertySet& properties() = 0;
    // "name=value;name=value", without secrets.
    virtual CString connectionString() const = 0;
    // Takes the place of all properties but the secrets that it doesn't name. An empty text changes nothing.
    virtual HRESULT setConnectionString(TextView text) = 0;
    // Which report it serves, by the number of its document. With 0, as at first, it logs on for all reports.
    virtual DWORD report() const = 0;
    virtual void setReport(DWORD number) = 0;
    // Where relative paths start.
    virtual void setReportFolder(TextView folder) = 0;
    // The pages and controls of a logon dialog, with copies of the properties.
    virtual QEPropertySetPtr dialogProperties() const = 0;
    // The user has used a page or control that names the handler. Answers what is to change, or none.
    virtual QEPropertySetPtr handleLogonRequest(DWORD handler, TextView message,
                                                QEPropertySet& dialogSet) = 0;
    // "Can Push Down Sorting" and the like. What a server can do is known only while it is open.
    virtual HRESULT getInformation(TextView name, bool& value) = 0;
    // As its SQL names a table or column. It must be open.
    virtual HRESULT quoteName(TextView name, CString& quoted) = 0;

    virtual HRESULT open() = 0;
    // Gives up this connection's share of the link; open rowsets have their own.
    virtual void close() = 0;
    // Its report has closed: no session with the server stays open for it, but later reports may still log on
    // by its logon.
    virtual void rest() = 0;
    virtual bool isOpen() const = 0;
    // Also while its server is lost: a later connection that matches is then opened by this one's logon.
    virtual bool holdsLogon() const = 0;
    // Whether a host has given it a password or a user. A report's file names only its designer.
    virtual bool namesReader() const = 0;
    // Whom a report's file is to name as the reader of its records, where that isn't whom the connection
    // names. Nobody, if others may have read some of them.
    virtual std::optional<CString> readerName() const = 0;
    // For whoever has read records by it: another one once somebody else does. Copies have the same.
    virtual DWORD readersNumber() const = 0;
    // It is to stand for the records that the other has read.
    virtual void takeReadersOf(const QEConnection& other) = 0;
    // Whether the records that `former` has read, or its report's file holds, are those of whoever would read
    // now.
    virtual bool hasReadersOf(const QEConnection& former, QEMatchMode mode) const = 0;
    // Before a run. Closes it where somebody else would read now than before, or from elsewhere: it has
    // changed since, or reads by the logon for all reports, and another user has logged on. Answers whether
    // it has read records of theirs. `holdsRecords`: whether the report has any, which may be those of its
    // file.
    virtual bool closeForNextReader(QEMatchMode mode, bool holdsRecords) = 0;
    // Whether both lead to the same place, whoever logs on.
    virtual bool hasSamePlace(const QEConnection& other) const = 0;
    // Whether one logon is meant for both: they lead to one database, whatever else they set there.
    virtual bool hasSameDatabase(const QEConnection& other) const = 0;
    virtual bool hasSameLogon(const QEConnection& other) const = 0;
    bool isEquivalent(const QEConnection& other) const { return hasSamePlace(other) && hasSameLogon(other); }

    // Each look-up makes new tables, whose fields are known once they are checked.
    virtual HRESULT listTables(std::vector<QETablePtr>& tables) = 0;
    // A table of another kind is found where there is none of the wanted one. DISP_E_BADINDEX for neither.
    virtual HRESULT findTable(TextView name, QETableKind wanted, QETablePtr& table) = 0;
    // One statement; each "{?Name}" in it declares a parameter.
    virtual HRESULT createCommand(TextView name, TextView text, QETablePtr& table) = 0;
    // Copies all rows of a host's object with Fields, EOF and MoveNext. The connection then serves nothing
    // but these.
    virtual HRESULT createTableFromRows(TextView name, IDispatch& rows, QETablePtr& table) = 0;
    // Brings the fields and parameters of one of its tables in line with the database.
    virtual HRESULT checkTable(QETable& table, const QEArguments& arguments, QETableChanges& changes) = 0;
};
using QEConnectionPtr = CountedPtr<QEConnection>;

}  // namespace varnock
