// An open SQLite database with its statements, for one thread at a time.
#pragma once

#include <sqlite3.h>

#include <memory>
#include <span>
#include <unordered_map>

#include "query_engine/sql/statement.h"

namespace varnock::engine {

struct SqliteCloser {
    void operator()(sqlite3* database) const noexcept { sqlite3_close_v2(database); }
    void operator()(sqlite3_stmt* statement) const noexcept { sqlite3_finalize(statement); }
};
using SqliteStatement = std::unique_ptr<sqlite3_stmt, SqliteCloser>;

class SqliteDatabase {
public:
    // Opens the database. If this fails, SQLite can still be asked for the reason.
    void open(const std::string& name, int access);
    operator sqlite3*() const noexcept { return handle_.get(); }
    // Whether the database uses a write-ahead log. Reads the file without a statement, which would open the
    // log, and locks it until the next statement, so that no other program deletes the log when it ends.
    bool hasLog() const;

    // Fails unless SQLite's result is a success.
    void check(int result) const;
    SqliteStatement prepare(const Sql& statement);
    // Stores the statement for the next query with this text, because a subreport asks the same for each
    // group. Deletes it instead if there is no memory, so that destructors can call this function.
    void keep(std::u16string text, SqliteStatement statement) noexcept;
    void bind(sqlite3_stmt* statement, std::span<const QEValue> values) const;
    // Whether there is another row.
    bool step(sqlite3_stmt* statement) const;
    void run(const Sql& statement) { step(prepare(statement).get()); }
    bool compiles(const Sql& statement) const;

    // A scope in which statements end after `maxSteps` steps; a million steps take about 30 ms. With a time
    // limit, results would depend on how busy the machine is.
    class ShortLook {
    public:
        ShortLook(SqliteDatabase& database, int maxSteps);
        ShortLook(const ShortLook&) = delete;
        ~ShortLook() { database_.endWithJob(); }

    private:
        SqliteDatabase& database_;
        int left_;
    };

private:
    // Makes each statement end if its job is cancelled. An interrupt would end all statements, such as a main
    // report's together with those of its subreports.
    void endWithJob() noexcept;

    std::unique_ptr<sqlite3, SqliteCloser> handle_;
    std::unordered_map<std::u16string, SqliteStatement> idle_;
};

}  // namespace varnock::engine
