#include "query_engine/drivers/sqlite_database.h"

#include <thread>

#include "platform/text/code_page.h"
#include "query_engine/drivers/driver.h"
#include "query_engine/drivers/sqlite_functions.h"
#include "query_engine/failure.h"

namespace varnock::engine {

constexpr int stepsBetweenLooks = 10'000;

void SqliteDatabase::open(const std::string& name, int access) {
    sqlite3* opened = nullptr;
    const int result = sqlite3_open_v2(name.c_str(), &opened, access | SQLITE_OPEN_NOMUTEX, nullptr);
    handle_.reset(opened);
    check(result);
    endWithJob();
}

bool SqliteDatabase::hasLog() const {
    constexpr int placeOfVersion = 19, versionWithLog = 2, maxWaits = 50;
    sqlite3_file* file = nullptr;
    if (sqlite3_file_control(*this, "main", SQLITE_FCNTL_FILE_POINTER, &file) || !file->pMethods)
        return false;
    // Waits, because a program that is removing the log locks the file.
    for (int waits = 0; file->pMethods->xLock(file, SQLITE_LOCK_SHARED) == SQLITE_BUSY && waits < maxWaits;
         ++waits)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    char version = 0;
    return file->pMethods->xRead(file, &version, 1, placeOfVersion) == SQLITE_OK && version == versionWithLog;
}

void SqliteDatabase::endWithJob() noexcept {
    sqlite3_progress_handler(
        *this, stepsBetweenLooks, [](void*) -> int { return isJobCancelled(); }, nullptr);
}

SqliteDatabase::ShortLook::ShortLook(SqliteDatabase& database, int maxSteps)
    : database_(database), left_(maxSteps / stepsBetweenLooks) {
    const auto isOver = [](void* look) -> int {
        return isJobCancelled() || --static_cast<ShortLook*>(look)->left_ < 0;
    };
    sqlite3_progress_handler(database, stepsBetweenLooks, isOver, this);
}

void SqliteDatabase::check(int result) const {
    if (result == SQLITE_OK) return;
    if (result == SQLITE_NOMEM) throw std::bad_alloc();
    if (result == SQLITE_INTERRUPT || (result == SQLITE_BUSY && isJobCancelled())) failAsCancelled();
    const CString reason = fromUtf8(sqlite3_errmsg(*this));
    if (reason.view().starts_with(u"no such column")) failForColumn(reason);
    if (reason.view().starts_with(u"no such table"))
        fail(reason + u". Check the table's name and the location of the database.",
             engine_result::tableGone);
    if (reason.view().starts_with(u"no such "))
        fail(reason +
             u". A view may need functions that only its own program has: read the tables behind the view "
             u"instead.");
    fail(result == SQLITE_BUSY
             ? reason + u". Another program is writing to it; try again when it has finished."
             : reason);
}

SqliteStatement SqliteDatabase::prepare(const Sql& statement) {
    SqliteStatement prepared;
    if (auto idle = idle_.extract(statement.text)) {
        prepared = std::move(idle.mapped());
    } else {
        const std::string text = toUtf8(statement.text);
        sqlite3_stmt* made = nullptr;
        const char* rest = nullptr;
        check(sqlite3_prepare_v2(*this, text.c_str(), -1, &made, &rest));
        prepared.reset(made);
        if (!made || rest != text.data() + text.size()) fail(u"The SQL text must be exactly one statement.");
    }
    if (static_cast<std::size_t>(sqlite3_bind_parameter_count(prepared.get())) != statement.values.size())
        fail(u"The SQL text has a placeholder for a value. Write parameters as {?Name}.");
    bind(prepared.get(), statement.values);
    return prepared;
}

void SqliteDatabase::keep(std::u16string text, SqliteStatement statement) noexcept {
    constexpr std::size_t maxStatements = 32;
    sqlite3_reset(statement.get());
    sqlite3_clear_bindings(statement.get());
    if (idle_.size() == maxStatements) idle_.clear();
    try {
        idle_.emplace(std::move(text), std::move(statement));
    } catch (const std::bad_alloc&) {
    }
}

void SqliteDatabase::bind(sqlite3_stmt* statement, std::span<const QEValue> values) const {
    int position = 0;
    for (const QEValue& value : values) check(bindSqliteValue(statement, ++position, value));
}

bool SqliteDatabase::step(sqlite3_stmt* statement) const {
    const int result = sqlite3_step(statement);
    if (result != SQLITE_ROW && result != SQLITE_DONE) check(result);
    return result == SQLITE_ROW;
}

bool SqliteDatabase::compiles(const Sql& statement) const {
    sqlite3_stmt* made = nullptr;
    sqlite3_prepare_v2(*this, toUtf8(statement.text).c_str(), -1, &made, nullptr);
    return SqliteStatement(made) != nullptr;
}

}  // namespace varnock::engine
