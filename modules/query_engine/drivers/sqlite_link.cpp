#include "query_engine/drivers/sqlite_link.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <thread>

#include "platform/files/native_path.h"
#include "platform/text/code_page.h"
#include "query_engine/drivers/learned_indexes.h"
#include "query_engine/drivers/sqlite_columns.h"
#include "query_engine/drivers/sqlite_functions.h"
#include "query_engine/failure.h"
#include "query_engine/sql/sqlite_dialect.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

// Returns the file's status, which is all 0 if there is no file.
struct stat statusOf(const std::string& path) {
    struct stat status {};
    ::stat(path.c_str(), &status);
    return status;
}

// Returns what distinguishes the file from another one that takes its name, or none if there is no file.
std::optional<std::pair<dev_t, ino_t>> fileIdentity(const std::string& path) {
    const struct stat status = statusOf(path);
    return S_ISREG(status.st_mode) ? std::optional(std::pair(status.st_dev, status.st_ino)) : std::nullopt;
}

// Resolves symbolic links, because the log's files are next to the database itself and not next to a link.
std::string withoutLinks(const std::string& path) {
    std::error_code error;
    return std::filesystem::canonical(path, error);
}

// Returns the time of the file's last change. SQLite caches pages until a writer increases a counter in the
// file, but if another database is copied over the file, its counter may be the same.
std::pair<std::time_t, long> lastChangeOf(const std::string& path) {
    const timespec change = statusOf(path).st_ctim;
    return {change.tv_sec, change.tv_nsec};
}

// Whether this program may create the log's files next to the database, and the database's owner could then
// write to them. The files get the database's permissions, and if root creates them, also its owner.
bool mayMakeLog(const std::string& path) {
    const std::string folderPath = std::filesystem::path(path).parent_path();
    if (::faccessat(AT_FDCWD, folderPath.c_str(), W_OK, AT_EACCESS) != 0) return false;
    const struct stat file = statusOf(path), folder = statusOf(folderPath);
    const gid_t group = folder.st_mode & S_ISGID ? folder.st_gid : ::getegid();
    const mode_t rightsOfOwner = S_IWOTH | (group == file.st_gid ? S_IWGRP : 0);
    return ::geteuid() == 0 || ::geteuid() == file.st_uid || (file.st_mode & rightsOfOwner) != 0;
}

// Whether the database has no log or journal at the moment, and this program may not create one.
bool isUnwritten(const std::string& path) {
    const auto isThere = [&](const char* ending) { return ::access((path + ending).c_str(), F_OK) == 0; };
    return !isThere("-wal") && !isThere("-journal") && !mayMakeLog(path);
}

// Returns the name with which SQLite opens a file that nobody writes to.
std::string nameOfUnwritten(const std::string& path) {
    // Adds an empty host name, because SQLite would otherwise find one in a path that starts with two
    // slashes.
    std::string name = path.starts_with('/') ? "file://" : "file:";
    for (const char c : path)
        name += c == '%' ? "%25" : c == '?' ? "%3f" : c == '#' ? "%23" : std::string(1, c);
    return name + "?immutable=1";
}

// A failure to read the file that doesn't show whether it is a SQLite file.
struct UnreadFile : Failure {};

class SqliteLink final : public TemporaryStore {
public:
    // An empty path makes a temporary store.
    explicit SqliteLink(std::string path);

    std::shared_ptr<const Dialect> dialect() override { return sqliteDialect(); }
    bool isThere() const override { return path_.empty() || fileIdentity(path_) == identity_; }
    bool isCurrent() const override {
        return path_.empty() ||
               (lastChangeOf(path_) == lastChange_ && (!isOpenAsUnwritten_ || isUnwritten(file_)));
    }
    // True while the database has a log: SQLite then locks the file until it is closed. Meanwhile the program
    // that writes to it can't get exclusive access, nor copy the log back into the file when it ends.
    bool keepsOthersOut() const override { return ::access(logPath_.c_str(), F_OK) == 0; }
    std::vector<CatalogueEntry> listTables() override {
        return catalogue(u"name NOT LIKE 'sqlite!_%' ESCAPE '!'");
    }
    std::optional<CatalogueEntry> findTable(TextView schema, TextView name, QETableKind wanted) override;
    std::vector<QEParameter> describeParameters(const CatalogueEntry&) override { return {}; }
    std::vector<QEField> describe(const Sql& statement, const QETable* known) override {
        const auto held = lockForJob(lock_);
        return describeSqliteColumns(database_, statement, known);
    }
    bool ignoresCase(const Sql& statement, TextView column) override {
        const auto held = lockForJob(lock_);
        return sqliteIgnoresCase(database_, statement, column);
    }
    CString collationFor(const QELink& link) override {
        const auto held = lockForJob(lock_);
        return sqliteCollationFor(database_, link);
    }
    bool writesAlike(const QELink& link) override {
        const auto held = lockForJob(lock_);
        return moments_.areWrittenAlike(database_, link);
    }
    std::unique_ptr<Cursor> open(const Request& request) override;
    void addTable(const CString& name, const std::vector<QEField>& columns, std::span<const QEField> read,
                  Cursor& rows) override;

private:
    class Rows;
    class LookedUpRows;

    void configure();
    const char* failureOfMachine() const;
    void addTextRules(const QETextRules& rules);
    void checkUnwritten() const;
    std::unique_ptr<Rows> openRows(const Sql& statement);
    std::vector<CatalogueEntry> catalogue(const Sql& condition);

    const std::string path_;
    const std::string file_ = withoutLinks(path_);
    const std::string logPath_ = file_ + "-wal";
    const std::optional<std::pair<dev_t, ino_t>> identity_;
    const std::pair<std::time_t, long> lastChange_;
    // Whether the file was opened with `nameOfUnwritten`.
    bool isOpenAsUnwritten_ = false;
    // Locked once per row, whereas SQLite's own lock would be taken for each value.
    std::timed_mutex lock_;
    SqliteDatabase database_;
    SqliteMoments moments_;
    LearnedIndexes learned_;
    bool isUtf8_ = true;
    bool hasTextRules_ = false;
};

class SqliteLink::Rows final : public Cursor {
public:
    Rows(std::shared_ptr<SqliteLink> link, const Sql& statement)
        : link_(std::move(link)), text_(statement.text), statement_(link_->database_.prepare(statement)) {}
    ~Rows() override {
        const std::lock_guard hold(link_->lock_);
        link_->database_.keep(std::move(text_), std::move(statement_));
    }

    bool fetch(std::span<QEValue> row) override {
        const auto held = lockForJob(link_->lock_);
        const int result = sqlite3_step(statement_.get());
        if (result != SQLITE_ROW) link_->checkUnwritten();
        if (result == SQLITE_DONE) return false;
        if (result != SQLITE_ROW) link_->database_.check(result);
        int column = 0;
        for (QEValue& value : row) readSqliteValue(sqlite3_column_value(statement_.get(), column++), value);
        return true;
    }

    // Returns how many rows the statement has scanned without an index since the last call.
    int takeRowsScanned() {
        const std::lock_guard hold(link_->lock_);
        return sqlite3_stmt_status(statement_.get(), SQLITE_STMTSTATUS_FULLSCAN_STEP, true);
    }

private:
    std::shared_ptr<SqliteLink> link_;
    std::u16string text_;
    SqliteStatement statement_;
};

// The rows of a request with lookups. Learned indexes help to find them, and scans tell the link which
// indexes to learn.
class SqliteLink::LookedUpRows final : public Cursor {
public:
    LookedUpRows(SqliteLink& link, const Request& request)
        : learned_(link.learned_), names_(LearnedIndexes::namesFor(request)) {
        LearnedIndexes::Narrowed narrowed =
            learned_.narrow(request, [&](const Sql& statement) { return link.openRows(statement); });
        snapshot_ = std::move(narrowed.snapshot);
        rows_ = link.openRows(narrowed.statement);
    }
    ~LookedUpRows() override {
        constexpr int fewRows = 32;
        if (rows_->takeRowsScanned() > fewRows) learned_.noteScan(names_);
    }

    bool fetch(std::span<QEValue> row) override { return rows_->fetch(row); }

private:
    // Belongs to the link, which `rows_` keep alive.
    LearnedIndexes& learned_;
    std::vector<std::u16string> names_;
    std::unique_ptr<Cursor> snapshot_;
    std::unique_ptr<Rows> rows_;
};

SqliteLink::SqliteLink(std::string path)
    : path_(std::move(path)), identity_(fileIdentity(path_)), lastChange_(lastChangeOf(path_)) {
    const auto named = [&] { return u"The database file " + inQuotes(textFromNative(path_)); };
    if (!path_.empty() && !identity_) {
        fail(named() + u" was not found. Put the file there, or set the table's location to where it is.",
             engine_result::cannotOpen);
    }
    try {
        database_.open(path_,
                       path_.empty() ? SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE : SQLITE_OPEN_READONLY);
        // Opens a database with a write-ahead log as immutable if the log's files don't exist and this
        // program may not create them, because SQLite would otherwise need them even for reading.
        isOpenAsUnwritten_ = database_.hasLog() && isUnwritten(file_);
        if (isOpenAsUnwritten_)
            database_.open(nameOfUnwritten(path_), SQLITE_OPEN_READONLY | SQLITE_OPEN_URI);
        configure();
    } catch (const Failure& failure) {
        if (isJobCancelled()) throw;
        if (const char* cause = failureOfMachine())
            throw UnreadFile{{engine_result::cannotOpen,
                              named() + u" can't be read now (" + fromUtf8(cause) + u"). Try again."}};
        // Reports a locked or incompletely written file as unread, because it may still be a SQLite file.
        const int code = sqlite3_errcode(database_);
        if (code == SQLITE_BUSY)
            throw UnreadFile{{engine_result::cannotOpen, named() + u": " + failure.reason}};
        const Failure reason{engine_result::cannotOpen,
                             named() + u" can't be read (" + failure.reason +
                                 u"). Check that it is a SQLite database and that this program may read it."};
        if (code == SQLITE_READONLY || code == SQLITE_CORRUPT) throw UnreadFile{reason};
        throw reason;
    }
}

const char* SqliteLink::failureOfMachine() const {
    const int cause = sqlite3_system_errno(database_);
    const bool isMachines = cause == EMFILE || cause == ENFILE || cause == ENOMEM || cause == EIO;
    return isMachines && sqlite3_errcode(database_) != SQLITE_NOTADB ? std::strerror(cause) : nullptr;
}

void SqliteLink::configure() {
    // Waits while another program is writing.
    sqlite3_busy_handler(
        database_,
        [](void*, int waits) -> int {
            constexpr int maxWaits = 1000;
            if (waits == maxWaits || isJobCancelled()) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            return true;
        },
        nullptr);
    sqlite3_db_config(database_, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);
    sqlite3_db_config(database_, SQLITE_DBCONFIG_ENABLE_LOAD_EXTENSION, 0, nullptr);
    // Removes `fts3_tokenizer`, because it calls any address that it is given. SQLite's own switch isn't
    // enough: it still allows addresses in bound parameters.
    for (const int arguments : {1, 2}) {
        database_.check(sqlite3_create_function(database_, "fts3_tokenizer", arguments, SQLITE_UTF8, nullptr,
                                                nullptr, nullptr, nullptr));
    }
    sqlite3_limit(database_, SQLITE_LIMIT_ATTACHED, 0);
    database_.check(registerValueFunctions(database_));
    if (path_.empty()) database_.run(u"PRAGMA journal_mode = OFF");
    // This is the first statement that reads the file, so it fails if the file isn't a database.
    const SqliteStatement encoding = database_.prepare(
        u"SELECT encoding = 'UTF-8' FROM pragma_encoding, (SELECT count(*) FROM sqlite_master)");
    isUtf8_ = database_.step(encoding.get()) && sqlite3_column_int(encoding.get(), 0) != 0;
}

// Fails if the file was opened as immutable but has changed since then. SQLite doesn't notice this, so the
// rows may come from two states of the file.
void SqliteLink::checkUnwritten() const {
    if (isOpenAsUnwritten_ && lastChangeOf(path_) != lastChange_)
        fail(u"The database file " + inQuotes(textFromNative(path_)) +
             u" was written to meanwhile. Run the report again.");
}

std::vector<CatalogueEntry> SqliteLink::catalogue(const Sql& condition) {
    Request request;
    request.statement =
        u"SELECT name, type FROM sqlite_master WHERE type IN ('table', 'view') AND " + condition;
    const std::unique_ptr<Cursor> rows = open(request);
    std::vector<CatalogueEntry> entries;
    for (QEValue row[2]; rows->fetch(row);)
        entries.push_back(
            {row[1].text == u"view" ? QETableKind::view : QETableKind::table, {}, TextView(row[0].text), {}});
    return entries;
}

std::optional<CatalogueEntry> SqliteLink::findTable(TextView, TextView name, QETableKind) {
    Sql condition = u"name = ? COLLATE NOCASE";
    condition.values.push_back(QEValue::ofText(name));
    const std::vector<CatalogueEntry> found = catalogue(condition);
    return found.empty() ? std::nullopt : std::optional(found.front());
}

void SqliteLink::addTextRules(const QETextRules& rules) {
    const auto held = lockForJob(lock_);
    if (hasTextRules_) return;
    database_.check(registerTextRules(database_, rules, isUtf8_));
    database_.check(registerTextRules(database_, *rules.others, isUtf8_));
    hasTextRules_ = true;
}

std::unique_ptr<SqliteLink::Rows> SqliteLink::openRows(const Sql& statement) {
    const auto held = lockForJob(lock_);
    return std::make_unique<Rows>(std::static_pointer_cast<SqliteLink>(shared_from_this()), statement);
}

std::unique_ptr<Cursor> SqliteLink::open(const Request& request) {
    if (request.textRules) addTextRules(*request.textRules);
    if (request.lookups.empty()) return openRows(request.statement);
    return std::make_unique<LookedUpRows>(*this, request);
}

void SqliteLink::addTable(const CString& name, const std::vector<QEField>& columns,
                          std::span<const QEField> read, Cursor& rows) {
    const auto held = lockForJob(lock_);
    Sql declarations, marks;
    for (const QEField& column : columns) {
        // Declares types, so that a link can compare a number with a text of digits. Columns with decimals
        // must be REAL: in a NUMERIC column, SQLite would store 5.0 as an integer, and 5 / 2 would be 2.
        const TextView type = isNumericType(column.type)
                                  ? (column.holdsWholeNumbers() ? u" NUMERIC" : u" REAL")
                              : column.type == ValueType::string ? u" TEXT"
                                                                 : u"";
        declarations.add(sqliteDialect()->quoted(column.name) + type);
        marks.add(u"?");
    }
    declarations.add(sqliteDialect()->quoted(rowNumberColumn) + u" INTEGER PRIMARY KEY");
    marks.add(u"NULL");
    marks.values.resize(columns.size());
    const Sql table = sqliteDialect()->quoted(name);
    database_.run(u"CREATE TABLE " + table + u" (" + declarations + u")");
    database_.run(u"BEGIN");
    const SqliteStatement insert = database_.prepare(u"INSERT INTO " + table + u" VALUES (" + marks + u")");
    for (std::vector<QEValue> row(columns.size()); rows.fetch(row);) {
        if (isJobCancelled()) failAsCancelled();
        for (std::size_t i = 0; i < row.size(); ++i) {
            // First converts the value to the type that the report reads: if SQLite stores a date with a
            // time, the time must be lost before the date becomes a date-time. Dates from servers have no
            // time, except infinite ones, which need it to equal infinite date-times.
            if (read[i].type != columns[i].type && !row[i].isMoment())
                convertValue(row[i], read[i].type, read[i].length);
            convertValue(row[i], columns[i].type, lengthInRows(columns[i].type, columns[i].length));
        }
        database_.bind(insert.get(), row);
        database_.step(insert.get());
        sqlite3_reset(insert.get());
    }
    database_.run(u"COMMIT");
}

}  // namespace

LinkPtr openSqliteFile(const CString& path) {
    if (path.empty() || path.find(u'\0') >= 0)
        fail(u"No database file is named. Set the table's location to the file.", engine_result::cannotOpen);
    // Begins the path with "/" or "./", because names such as ":memory:" and "file:..." have a special
    // meaning for SQLite.
    const std::string native = nativePath(path);
    return makeForThisProcess<SqliteLink>(native.starts_with('/') ? native : "./" + native);
}

bool isFileThere(const CString& path) {
    return !path.empty() && fileIdentity(nativePath(path));
}

// Lets SQLite itself open the file, because closing it in any other way would release the locks that this
// process has on it.
bool isSqliteFile(const CString& path) {
    if (!isFileThere(path)) return false;
    try {
        return openSqliteFile(path) != nullptr;
    } catch (const UnreadFile&) {
        throw;
    } catch (const Failure&) {
        if (isJobCancelled()) throw;
        return false;
    }
}

const std::shared_ptr<const Dialect>& sqliteDialect() {
    static const std::shared_ptr<const Dialect> dialect = std::make_shared<SqliteDialect>();
    return dialect;
}

std::shared_ptr<TemporaryStore> createTemporaryStore() {
    return makeForThisProcess<SqliteLink>(std::string());
}

}  // namespace varnock::engine
