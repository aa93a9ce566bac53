// The query engine, a module of its own (modules/query_engine): all that talks to databases.
#pragma once

#include <chrono>
#include <span>

#include "database/engine/engine_query.h"
#include "database/engine/engine_results.h"

namespace varnock {

// The rows of a query, one after the other. It starts on its first row.
class QERowset {
public:
    virtual ~QERowset() = default;

    // S_FALSE while a query that runs in the background has no first row yet; nothing else may be asked
    // before.
    virtual HRESULT waitUntilReady(std::chrono::milliseconds longest) = 0;

    // False where rows may come that don't pass the query's selection.
    virtual bool selectsAsReport() const = 0;
    virtual bool isAtEnd() const = 0;
    // One value for each field of the query, in the form of its type; what can't be converted is null. The
    // place stays the same from row to row.
    virtual std::span<const QEValue> row() const = 0;
    virtual HRESULT moveNext() = 0;
    // Runs the query again.
    virtual HRESULT moveToStart() = 0;
};

class QEEngine : public Counted<QEEngine> {
public:
    virtual ~QEEngine() = default;

    virtual QEConnectionPtr createConnection() = 0;
    // Opens the connection with a share of the link that another one has open; S_FALSE when none matches.
    // After a failure, it mustn't be opened by what it names itself: somebody else would read.
    virtual HRESULT matchConnection(QEConnection& connection, QEMatchMode mode) = 0;
    // Closes all connections that match, with those that use their logon; false when there are none. An empty
    // password matches any.
    virtual bool closeMatchingConnections(const QEConnection& connection, QEMatchMode mode) = 0;

    // The connections of the query's tables must be open.
    virtual HRESULT openRowset(const QEQuery& query, bool inBackground,
                               std::unique_ptr<QERowset>& rowset) = 0;
    // One, or one for each table that is read by itself; each on one line, with its values written out.
    // `holdSelection`: whether they name all conditions of the query's selection.
    virtual HRESULT getSqlStatements(const QEQuery& query, std::vector<CString>& statements,
                                     bool& holdSelection) = 0;
    // A command for any database, which then compares texts in its own way. Its columns get these names.
    virtual HRESULT writeCommand(const QEQuery& query, std::span<const CString> names, CString& text) = 0;
    // Has the database check the text, and fills in the result.
    virtual HRESULT validateExpression(QEExpression& expression) = 0;

    virtual HRESULT saveSession(const QESession& session, std::vector<BYTE>& bytes) = 0;
    // Connects to nothing.
    virtual HRESULT loadSession(std::span<const BYTE> bytes, QESession& session) = 0;
};
using QEEnginePtr = CountedPtr<QEEngine>;

// The module's one entry point. It hands out a reference, or none to a library of another version: a program
// that runs on while another build is installed would crash. So each change of these interfaces raises it.
inline constexpr char queryEngineEntryName[] = "CreateQueryEngine";
inline constexpr DWORD queryEngineVersion = 5;
using QueryEngineEntry = QEEngine*(DWORD version);

}  // namespace varnock
