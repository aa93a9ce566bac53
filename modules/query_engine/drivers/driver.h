// What each kind of database does for the engine. All of it throws a Failure when it can't be done, and when
// the thread's job is cancelled.
#pragma once

#include <memory>
#include <span>

#include "platform/threads/forking.h"
#include "platform/threads/job_cancel.h"
#include "query_engine/sql/dialect.h"
#include "query_engine/sql/lookups.h"

namespace varnock::engine {

struct CatalogueEntry {
    QETableKind kind;
    CString schema;
    CString name;
    CString description;
};

struct Request {
    Sql statement;
    // The columns wanted: the first ones of the result or, `byName`, those with these names.
    std::vector<QEField> columns;
    bool byName = false;
    const QETextRules* textRules = nullptr;
    // What the statement's conditions imply, and where in its text they end. No value is bound behind them.
    std::vector<Lookup> lookups{};
    std::size_t conditionsEnd = 0;
    // Whether the rows are just those that the query selects.
    bool selectsAsReport = false;
};

// One running statement. It keeps its link alive.
class Cursor {
public:
    virtual ~Cursor() = default;
    // The values as the database has them, one for each wanted column; false behind the last row.
    virtual bool fetch(std::span<QEValue> row) = 0;
};

// A live link to one database. Several cursors may be open on it, and on several threads.
class Link : public std::enable_shared_from_this<Link> {
public:
    virtual ~Link() = default;

    virtual std::shared_ptr<const Dialect> dialect() = 0;
    // False once the server is lost, or the file has gone or was replaced; and always in a forked child,
    // since the session is its parent's.
    bool isAlive() const { return !process_.isInherited() && isThere(); }
    // False when the next run needs another link to see what the database has now.
    virtual bool isCurrent() const { return true; }
    // The same logon for that report. What its author's SQL leaves behind in a session meets no other report.
    virtual std::shared_ptr<Link> forReport(DWORD /*number*/) { return shared_from_this(); }
    // No report uses it any more. The logon stays, and logs on again for the next one.
    virtual void rest() {}
    // Whether other programs may have to wait until the link ends, also while it rests.
    virtual bool keepsOthersOut() const { return false; }

    virtual std::vector<CatalogueEntry> listTables() = 0;
    // An empty schema is the one that the user works in. A table and a procedure may have the same name;
    // where there is none of the wanted kind, the other is found.
    virtual std::optional<CatalogueEntry> findTable(TextView schema, TextView name, QETableKind wanted) = 0;
    virtual std::vector<QEParameter> describeParameters(const CatalogueEntry& procedure) = 0;
    // A column of which the database can't tell the type keeps the one that it has in `known`.
    virtual std::vector<QEField> describe(const Sql& statement, const QETable* known) = 0;

    // Whether the database takes the column's texts for equal that differ in case only.
    virtual bool ignoresCase(const Sql& /*statement*/, TextView /*column*/) { return false; }
    // What a COLLATE clause must name for the database to compare the two columns; mostly empty.
    virtual CString collationFor(const QELink&) { return {}; }
    // Whether the days or times of both columns are written in one form, so that those that are equal for
    // reports are so as they stand, and an ordinary index finds them.
    virtual bool writesAlike(const QELink&) { return false; }

    virtual std::unique_ptr<Cursor> open(const Request& request) = 0;

private:
    virtual bool isThere() const = 0;

    const ProcessMark process_;
};
// Made by `makeForThisProcess`, so that no forked child ends the session.
using LinkPtr = std::shared_ptr<Link>;

// With the length that all drivers give to the type.
QEField fieldOfType(ValueType type);
// A string of that many characters; of the greatest length for 0.
QEField stringField(std::uint64_t characters);

enum class LetterCase { counts, ignored };
// Columns that share a name, as those of joined tables do, become "id", "id_1", "id_2".
void nameApart(std::span<CString* const> names, LetterCase letterCase = LetterCase::counts);
// The names that may come from `nameApart`, in their order.
std::vector<CString> namesGivenApart(const std::vector<QEField>& fields);

[[noreturn]] void failAsCancelled();
bool lockWithin(std::timed_mutex& mutex, std::chrono::milliseconds wait);
// Others may hold the lock for as long as a statement runs, so a cancel of the job ends the wait.
std::unique_lock<std::timed_mutex> lockForJob(std::timed_mutex& mutex);
[[noreturn]] void failForColumn(const CString& reason);

}  // namespace varnock::engine
