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
    // Where that fails, SQLite can still be asked why.
    void open(const std::string& name, int access);
    operator sqlite3*() const noexcept { return handle_.get(); }
    // Whether its writers write a log first. Looks into the file without a statement, which would open the
    // log, and locks the file until the next statement, so that no program that ends takes its log away.
    bool hasLog() const;

    // Fails unless SQLite's result is a success.
    void check(int result) const;
    SqliteStatement prepare(const Sql& statement);
    // For the next run of that text: a subreport asks the same for each group. For destructors: without room
    // for it, the statement ends.
    void keep(std::u16string text, SqliteStatement statement) noexcept;
    void bind(sqlite3_stmt* statement, std::span<const QEValue> values) const;
    // Whether there is another row.
    bool step(sqlite3_stmt* statement) const;
    void run(const Sql& statement) { step(prepare(statement).get()); }
    bool compiles(const Sql& statement) const;

    // While it lives, what takes more steps ends; a million take some 30 ms. Counted in time, what is found
    // would depend on how busy the machine is.
    class ShortLook {
    public:
        ShortLook(SqliteDatabase& database, int mostSteps);
        ShortLook(const ShortLook&) = delete;
        ~ShortLook() { database_.endWithJob(); }

    private:
        SqliteDatabase& database_;
        int left_;
    };

private:
    // Statements do. An interrupt would end all of them, a main report's with those of its subreports.
    void endWithJob() noexcept;

    std::unique_ptr<sqlite3, SqliteCloser> handle_;
    std::unordered_map<std::u16string, SqliteStatement> idle_;
};

}  // namespace varnock::engine
