// The interface of the query engine, a separate module (modules/query_engine) that does all work with
// databases.
#pragma once

#include <chrono>
#include <span>

#include "database/engine/engine_query.h"
#include "database/engine/engine_results.h"

namespace varnock {

// The rows of a query, one after another. A new rowset is on its first row.
class QERowset {
public:
    virtual ~QERowset() = default;

    // Waits for the first row of a query that runs in the background. Returns S_FALSE if it isn't there yet;
    // until it is, no other function may be called.
    virtual HRESULT waitUntilReady(std::chrono::milliseconds longest) = 0;

    // Whether all rows are sure to match the query's selection.
    virtual bool selectsAsReport() const = 0;
    virtual bool isAtEnd() const = 0;
    // Returns a value for each field of the query, in the field's type. Values that can't be converted are
    // null. The values have the same address for all rows.
    virtual std::span<const QEValue> row() const = 0;
    virtual HRESULT moveNext() = 0;
    // Runs the query again.
    virtual HRESULT moveToStart() = 0;
};

class QEEngine : public Counted<QEEngine> {
public:
    virtual ~QEEngine() = default;

    virtual QEConnectionPtr createConnection() = 0;
    // If a matching connection is open, shares its link to the database with `connection`. Returns S_FALSE if
    // there is none. After a failure, `connection` must not be opened with its own settings, because it would
    // then read as another user.
    virtual HRESULT matchConnection(QEConnection& connection, QEMatchMode mode) = 0;
    // Closes all connections that match, and those that use their logon. Returns false if there are none. An
    // empty password matches any.
    virtual bool closeMatchingConnections(const QEConnection& connection, QEMatchMode mode) = 0;

    // The connections of the query's tables must be open.
    virtual HRESULT openRowset(const QEQuery& query, bool inBackground,
                               std::unique_ptr<QERowset>& rowset) = 0;
    // Returns the query's SQL statement, or several if some tables are read separately. Each is on one line
    // and contains its values. `holdSelection`: whether they contain all conditions of the selection.
    virtual HRESULT getSqlStatements(const QEQuery& query, std::vector<CString>& statements,
                                     bool& holdSelection) = 0;
    // Writes the query as a command that any database understands. Texts are then compared by the database's
    // own rules. `names` are the names of the command's columns.
    virtual HRESULT writeCommand(const QEQuery& query, std::span<const CString> names, CString& text) = 0;
    // Has the database check the expression, and sets its `result`.
    virtual HRESULT validateExpression(QEExpression& expression) = 0;

    virtual HRESULT saveSession(const QESession& session, std::vector<BYTE>& bytes) = 0;
    // Doesn't connect to any database.
    virtual HRESULT loadSession(std::span<const BYTE> bytes, QESession& session) = 0;
};
using QEEnginePtr = CountedPtr<QEEngine>;

// The module's entry point. Returns a new reference, or null if the library has another `queryEngineVersion`,
// because a program that is running while a new build is installed would otherwise crash. The build computes
// the version from these headers (cmake/engine_version.cmake).
inline constexpr char queryEngineEntryName[] = "CreateQueryEngine";
using QueryEngineEntry = QEEngine*(DWORD version);

}  // namespace varnock
