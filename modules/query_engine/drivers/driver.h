// The interface to each kind of database. All functions throw a Failure if they fail or if the thread's job
// is cancelled.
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
    // The wanted columns: the first ones of the result or, with `byName`, those with these names.
    std::vector<QEField> columns;
    bool byName = false;
    const QETextRules* textRules = nullptr;
    // Column values that the statement's conditions require, and the position in its text where the
    // conditions end. No "?" marks follow after this position.
    std::vector<Lookup> lookups{};
    std::size_t conditionsEnd = 0;
    // Whether the statement returns exactly the rows that the report's own selection would keep.
    bool selectsAsReport = false;
};

// One running statement. It keeps its link alive.
class Cursor {
public:
    virtual ~Cursor() = default;
    // Reads the next row as the database has it, with one value for each wanted column. Returns false after
    // the last row.
    virtual bool fetch(std::span<QEValue> row) = 0;
};

// A live link to one database. Several cursors may be open on it, and on several threads.
class Link : public std::enable_shared_from_this<Link> {
public:
    virtual ~Link() = default;

    virtual std::shared_ptr<const Dialect> dialect() = 0;
    // Whether the link can still be used: false if the server is lost, or if the file is gone or was
    // replaced. Always false in a forked child, because the session belongs to its parent.
    bool isAlive() const { return !process_.isInherited() && isThere(); }
    // Whether the link shows the database's current data. If not, the next run needs another link.
    virtual bool isCurrent() const { return true; }
    // Returns a link with the same logon for one report, because the SQL of its author may change the state
    // of a session, which must not affect other reports.
    virtual std::shared_ptr<Link> forReport(DWORD /*number*/) { return shared_from_this(); }
    // Called when no report uses the link. Ends its sessions, but remembers the user and password, so that
    // the next report can log on again.
    virtual void rest() {}
    // Whether the link may make other programs wait until it ends, even if no report uses it.
    virtual bool keepsOthersOut() const { return false; }

    virtual std::vector<CatalogueEntry> listTables() = 0;
    // Finds a table or procedure, if possible of the wanted kind, because both may have the same name. An
    // empty schema means the one that the user works in.
    virtual std::optional<CatalogueEntry> findTable(TextView schema, TextView name, QETableKind wanted) = 0;
    virtual std::vector<QEParameter> describeParameters(const CatalogueEntry& procedure) = 0;
    // Returns the columns of the statement's result. If the database can't tell a column's type, takes it
    // from `known`.
    virtual std::vector<QEField> describe(const Sql& statement, const QETable* known) = 0;

    // Whether the database treats texts of the column as equal if they differ only in case.
    virtual bool ignoresCase(const Sql& /*statement*/, TextView /*column*/) { return false; }
    // Returns the collation that a COLLATE clause must name so that the database can compare the two columns;
    // usually empty.
    virtual CString collationFor(const QELink&) { return {}; }
    // Whether both columns store dates or times in the same form. Then values that are equal for reports are
    // also equal as stored, and an ordinary index finds them.
    virtual bool writesAlike(const QELink&) { return false; }

    virtual std::unique_ptr<Cursor> open(const Request& request) = 0;

private:
    virtual bool isThere() const = 0;

    const ProcessMark process_;
};
// Links are created by `makeForThisProcess`, so that no forked child ends a session of its parent.
using LinkPtr = std::shared_ptr<Link>;

// Returns a field of this type, with the length that all drivers use for it.
QEField fieldOfType(ValueType type);
// Returns a string field for this many characters, or of the maximum length for 0.
QEField stringField(std::uint64_t characters);

enum class LetterCase { counts, ignored };
// Makes column names unique: several columns "id", as joined tables may have, become "id", "id_1" and "id_2".
void nameApart(std::span<CString* const> names, LetterCase letterCase = LetterCase::counts);
// Returns the names to which `nameApart` has probably added a number, such as "id_1" beside "id".
std::vector<CString> namesGivenApart(const std::vector<QEField>& fields);

[[noreturn]] void failAsCancelled();
bool lockWithin(std::timed_mutex& mutex, std::chrono::milliseconds wait);
// Waits for the lock, which others may hold for as long as a statement runs. A cancel of the job ends the
// wait.
std::unique_lock<std::timed_mutex> lockForJob(std::timed_mutex& mutex);
[[noreturn]] void failForColumn(const CString& reason);

}  // namespace varnock::engine
