#include "query_engine/drivers/sqlite_link.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <thread>
#include <unordered_map>

#include "platform/files/native_path.h"
#include "platform/text/code_page.h"
#include "query_engine/drivers/learned_indexes.h"
#include "query_engine/drivers/sqlite_functions.h"
#include "query_engine/drivers/sqlite_types.h"
#include "query_engine/failure.h"
#include "query_engine/sql/sqlite_dialect.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

constexpr int stepsBetweenLooks = 10'000;

struct SqliteCloser {
    void operator()(sqlite3* database) const noexcept { sqlite3_close_v2(database); }
    void operator()(sqlite3_stmt* statement) const noexcept { sqlite3_finalize(statement); }
};
using SqliteDatabase = std::unique_ptr<sqlite3, SqliteCloser>;
using SqliteStatement = std::unique_ptr<sqlite3_stmt, SqliteCloser>;

// Prepared statements that wait for their next run: a subreport asks the same for each group.
class IdleStatements {
public:
    // None when no statement with the text waits.
    SqliteStatement take(const std::u16string& text) {
        auto node = idle_.extract(text);
        return node ? std::move(node.mapped()) : nullptr;
    }
    // For destructors: without room for it, the statement ends.
    void keep(std::u16string text, SqliteStatement statement) noexcept {
        constexpr std::size_t mostStatements = 32;
        if (idle_.size() == mostStatements) idle_.clear();
        try {
            idle_.emplace(std::move(text), std::move(statement));
        } catch (const std::bad_alloc&) {
        }
    }

private:
    std::unordered_map<std::u16string, SqliteStatement> idle_;
};

// What tells a file from another that takes its name; none when there is no file.
std::optional<std::pair<dev_t, ino_t>> fileIdentity(const std::string& path) {
    struct stat status;
    if (stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) return {};
    return std::pair(status.st_dev, status.st_ino);
}

// SQLite keeps the pages that it has read until a writer counts its change in the file. Where another
// database is copied over the file, that count may be the same, but the time of the file's last change isn't.
std::pair<std::time_t, long> lastChangeOf(const std::string& path) {
    struct stat status {};
    stat(path.c_str(), &status);
    return {status.st_ctim.tv_sec, status.st_ctim.tv_nsec};
}

// Whether no writer has left anything beside the database or has it open with a log, and this program may not
// write there either.
bool isUnwritten(const std::string& path) {
    const auto isThere = [&](const char* ending) { return ::access((path + ending).c_str(), F_OK) == 0; };
    const std::string folder = std::filesystem::path(path).parent_path();
    return !isThere("-wal") && !isThere("-journal") &&
           ::faccessat(AT_FDCWD, folder.c_str(), W_OK, AT_EACCESS) != 0;
}

// The name by which SQLite opens a file that nobody writes to.
std::string nameOfUnwritten(const std::string& path) {
    // Two slashes at the start of a path would stand before the name of a host.
    std::string name = path.starts_with('/') ? "file://" : "file:";
    for (const char c : path)
        name += c == '%' ? "%25" : c == '?' ? "%3f" : c == '#' ? "%23" : std::string(1, c);
    return name + "?immutable=1";
}

// Whether a column of that type would make a null of the text. A day that doesn't exist is no word.
bool isWord(TextView text, ValueType type) {
    const TextView word = trimmed(text);
    if (word.empty() || (isMomentType(type) && isAsciiDigit(word.front()))) return false;
    QEValue value = QEValue::ofText(text);
    convertValue(value, type, 0);
    return value.isNull();
}
bool isWord(sqlite3_value* text, ValueType type = ValueType::number) {
    QEValue value;
    readSqliteValue(text, value);
    return isWord(value.text, type);
}

// Whether the column is declared as one of numbers, days or the like.
bool isDeclaredFigure(const QEField& field) {
    const ValueType type = plainType(field.type);
    return type != ValueType::string && type != ValueType::blob && !field.nativeType.empty();
}

void watchForCancel(sqlite3* database) {
    sqlite3_progress_handler(
        database, stepsBetweenLooks, [](void*) -> int { return isJobCancelled(); }, nullptr);
}

// Ends what takes longer than about a tenth of a second.
class ShortLook {
public:
    explicit ShortLook(sqlite3* database) : database_(database) {
        const auto isOver = [](void* look) -> int {
            return isJobCancelled() || --static_cast<ShortLook*>(look)->left_ < 0;
        };
        sqlite3_progress_handler(database, stepsBetweenLooks, isOver, this);
    }
    ShortLook(const ShortLook&) = delete;
    ~ShortLook() { watchForCancel(database_); }

private:
    sqlite3* database_;
    int left_ = 500;
};

// The machine failed to read a file, which says nothing of what the file is.
struct UnreadFile : Failure {};

class SqliteLink final : public TemporaryStore {
public:
    // An empty path makes a temporary store.
    explicit SqliteLink(std::string path);

    std::shared_ptr<const Dialect> dialect() override { return sqliteDialect(); }
    bool isThere() const override { return path_.empty() || fileIdentity(path_) == identity_; }
    bool isCurrent() const override {
        return path_.empty() ||
               (lastChangeOf(path_) == lastChange_ && (!isOpenAsUnwritten_ || isUnwritten(path_)));
    }
    std::vector<CatalogueEntry> listTables() override {
        return catalogue(u"name NOT LIKE 'sqlite!_%' ESCAPE '!'");
    }
    std::optional<CatalogueEntry> findTable(TextView schema, TextView name, QETableKind wanted) override;
    std::vector<QEParameter> describeParameters(const CatalogueEntry&) override { return {}; }
    std::vector<QEField> describe(const Sql& statement, const QETable* known) override;
    CString collationFor(const QELink& link) override;
    bool writesAlike(const QELink& link) override;
    std::unique_ptr<Cursor> open(const Request& request) override;
    void addTable(const CString& name, const std::vector<QEField>& columns, Cursor& rows) override;

private:
    class Rows;
    class LookedUpRows;

    void configure();
    const char* failureOfMachine() const;
    void addTextRules(const QETextRules& rules);
    void check(int result) const;
    void checkUnwritten() const;
    SqliteStatement prepare(const Sql& statement);
    void bind(sqlite3_stmt* statement, std::span<const QEValue> values) const;
    bool step(sqlite3_stmt* statement) const;
    std::unique_ptr<Rows> openRows(const Sql& statement);
    void run(const Sql& statement) { step(prepare(statement).get()); }
    bool hasUnion(const Sql& statement);
    void keepWords(const Sql& statement, const QETable* known, std::vector<QEField>& fields);
    // Music and genealogy programs declare columns with orders that only they know.
    bool knowsOrder(const Sql& source, TextView column);
    bool compiles(const Sql& statement);
    bool haveOneForm(const Sql& moments, ValueType type);
    std::vector<CatalogueEntry> catalogue(const Sql& condition);

    const std::string path_;
    const std::optional<std::pair<dev_t, ino_t>> identity_;
    const std::pair<std::time_t, long> lastChange_;
    // Opened by `nameOfUnwritten`.
    bool isOpenAsUnwritten_ = false;
    // Taken once a row, where SQLite's own would be taken for each value.
    std::timed_mutex lock_;
    SqliteDatabase database_;
    IdleStatements idle_;
    LearnedIndexes learned_;
    // What `writesAlike` has found in this state of the file. A subreport asks for each group.
    std::unordered_map<std::u16string, bool> alike_;
    int stateOfAlike_ = 0;
    bool isUtf8_ = true;
    bool hasTextRules_ = false;
};

class SqliteLink::Rows final : public Cursor {
public:
    Rows(std::shared_ptr<SqliteLink> link, const Sql& statement)
        : link_(std::move(link)), text_(statement.text), statement_(link_->prepare(statement)) {}
    ~Rows() override {
        const std::lock_guard hold(link_->lock_);
        sqlite3_reset(statement_.get());
        sqlite3_clear_bindings(statement_.get());
        link_->idle_.keep(std::move(text_), std::move(statement_));
    }

    bool fetch(std::span<QEValue> row) override {
        const auto held = lockForJob(link_->lock_);
        const int result = sqlite3_step(statement_.get());
        if (result != SQLITE_ROW) link_->checkUnwritten();
        if (result == SQLITE_DONE) return false;
        if (result != SQLITE_ROW) link_->check(result);
        int column = 0;
        for (QEValue& value : row) readSqliteValue(sqlite3_column_value(statement_.get(), column++), value);
        return true;
    }

    // How many rows the statement has gone through without an index since the last call.
    int takeRowsScanned() {
        const std::lock_guard hold(link_->lock_);
        return sqlite3_stmt_status(statement_.get(), SQLITE_STMTSTATUS_FULLSCAN_STEP, true);
    }

private:
    std::shared_ptr<SqliteLink> link_;
    std::u16string text_;
    SqliteStatement statement_;
};

// The rows of a request with lookups, which tell the link what it should learn.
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
    // Otherwise SQLite counts its memory, under one lock for all threads. It refuses once it is in use.
    [[maybe_unused]] static const int withoutStatistics = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
    const auto openAs = [&](const std::string& name, int access) {
        sqlite3* opened = nullptr;
        const int result = sqlite3_open_v2(name.c_str(), &opened, access | SQLITE_OPEN_NOMUTEX, nullptr);
        database_.reset(opened);
        check(result);
        configure();
    };
    try {
        try {
            openAs(path_, path_.empty() ? SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE : SQLITE_OPEN_READONLY);
        } catch (const Failure&) {
            // A database with a log needs the log's files, even for reading, unless it is opened so.
            const int code = sqlite3_errcode(database_.get());
            if ((code != SQLITE_READONLY && code != SQLITE_CANTOPEN) || !isUnwritten(path_)) throw;
            isOpenAsUnwritten_ = true;
            openAs(nameOfUnwritten(path_), SQLITE_OPEN_READONLY | SQLITE_OPEN_URI);
        }
    } catch (const Failure& failure) {
        if (isJobCancelled()) throw;
        if (const char* cause = failureOfMachine())
            throw UnreadFile{{engine_result::cannotOpen,
                              named() + u" can't be read now (" + fromUtf8(cause) + u"). Try again."}};
        // Neither a writer's lock nor what a writer has left behind makes another kind of file of it.
        const int code = sqlite3_errcode(database_.get());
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
    const int cause = sqlite3_system_errno(database_.get());
    const bool isMachines = cause == EMFILE || cause == ENFILE || cause == ENOMEM || cause == EIO;
    return isMachines && sqlite3_errcode(database_.get()) != SQLITE_NOTADB ? std::strerror(cause) : nullptr;
}

void SqliteLink::configure() {
    sqlite3* database = database_.get();
    // Another program is writing.
    sqlite3_busy_handler(
        database,
        [](void*, int waits) -> int {
            constexpr int mostWaits = 1000;
            if (waits == mostWaits || isJobCancelled()) return false;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            return true;
        },
        nullptr);
    sqlite3_db_config(database, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);
    sqlite3_db_config(database, SQLITE_DBCONFIG_ENABLE_LOAD_EXTENSION, 0, nullptr);
    // It calls the address that it is given, and SQLite's switch for it lets parameters pass.
    for (const int arguments : {1, 2}) {
        check(sqlite3_create_function(database, "fts3_tokenizer", arguments, SQLITE_UTF8, nullptr, nullptr,
                                      nullptr, nullptr));
    }
    sqlite3_limit(database, SQLITE_LIMIT_ATTACHED, 0);
    // An interrupt would end all statements of the link, a main report's with those of its subreports.
    watchForCancel(database);
    check(registerValueFunctions(database));
    if (path_.empty()) run(u"PRAGMA journal_mode = OFF");
    // The first look into the file.
    const SqliteStatement encoding =
        prepare(u"SELECT encoding = 'UTF-8' FROM pragma_encoding, (SELECT count(*) FROM sqlite_master)");
    isUtf8_ = step(encoding.get()) && sqlite3_column_int(encoding.get(), 0) != 0;
}

void SqliteLink::check(int result) const {
    if (result == SQLITE_OK) return;
    if (result == SQLITE_NOMEM) throw std::bad_alloc();
    if (result == SQLITE_INTERRUPT || (result == SQLITE_BUSY && isJobCancelled())) failAsCancelled();
    const CString reason = fromUtf8(sqlite3_errmsg(database_.get()));
    if (reason.view().starts_with(u"no such column")) failForColumn(reason);
    if (reason.view().starts_with(u"no such table"))
        fail(reason + u". Check the table's name and the location of the database.",
             engine_result::tableGone);
    fail(result == SQLITE_BUSY
             ? reason + u". Another program is writing to it; try again when it has finished."
             : reason);
}

// Where SQLite takes the file for unwritten, it can't tell that its rows are of two states.
void SqliteLink::checkUnwritten() const {
    if (isOpenAsUnwritten_ && lastChangeOf(path_) != lastChange_)
        fail(u"The database file " + inQuotes(textFromNative(path_)) +
             u" was written to meanwhile. Run the report again.");
}

SqliteStatement SqliteLink::prepare(const Sql& statement) {
    SqliteStatement prepared = idle_.take(statement.text);
    if (!prepared) {
        const std::string text = toUtf8(statement.text);
        sqlite3_stmt* made = nullptr;
        const char* rest = nullptr;
        check(sqlite3_prepare_v2(database_.get(), text.c_str(), -1, &made, &rest));
        prepared.reset(made);
        if (!made || rest != text.data() + text.size()) fail(u"The SQL text must be exactly one statement.");
    }
    if (static_cast<std::size_t>(sqlite3_bind_parameter_count(prepared.get())) != statement.values.size())
        fail(u"The SQL text has a mark for a value of its own. Write parameters as {?Name}.");
    bind(prepared.get(), statement.values);
    return prepared;
}

void SqliteLink::bind(sqlite3_stmt* statement, std::span<const QEValue> values) const {
    int position = 0;
    for (const QEValue& value : values) check(bindSqliteValue(statement, ++position, value));
}

bool SqliteLink::step(sqlite3_stmt* statement) const {
    const int result = sqlite3_step(statement);
    if (result != SQLITE_ROW && result != SQLITE_DONE) check(result);
    return result == SQLITE_ROW;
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

bool SqliteLink::hasUnion(const Sql& statement) {
    const SqliteStatement plan = prepare(u"EXPLAIN QUERY PLAN " + statement);
    while (step(plan.get())) {
        const auto* detail = reinterpret_cast<const char*>(sqlite3_column_text(plan.get(), 3));
        // Ordered ones are merged.
        if (detail &&
            (std::string_view(detail) == "COMPOUND QUERY" || std::string_view(detail).starts_with("MERGE (")))
            return true;
    }
    return false;
}

// Where SQLite tells of numbers or days, another part of a UNION may have words, such as "Total".
void SqliteLink::keepWords(const Sql& statement, const QETable* known, std::vector<QEField>& fields) {
    const auto textField = [](const CString& name) {
        QEField field = stringField(0);
        field.name = name;
        return field;
    };
    std::vector<int> columns;
    for (QEField& field : fields) {
        if (!isDeclaredFigure(field)) continue;
        const QEField* const before = known ? known->findField(field.name) : nullptr;
        // With nulls for its parameters, a command may have no row to tell by.
        if (before ? before->type == ValueType::string
                   : isWord(textNamed(statement.text, field.name), field.type)) {
            field = textField(field.name);
        } else if (!before) {
            columns.push_back(static_cast<int>(&field - fields.data()));
        }
    }
    if (columns.empty()) return;
    constexpr int mostRows = 10'000;
    const SqliteStatement rows = prepare(statement);
    const ShortLook look(database_.get());
    for (int row = 0; row < mostRows && !columns.empty() && sqlite3_step(rows.get()) == SQLITE_ROW; ++row) {
        std::erase_if(columns, [&](int column) {
            QEField& field = fields[static_cast<std::size_t>(column)];
            if (sqlite3_column_type(rows.get(), column) != SQLITE_TEXT ||
                !isWord(sqlite3_column_value(rows.get(), column), field.type))
                return false;
            field = textField(field.name);
            return true;
        });
    }
}

std::vector<QEField> SqliteLink::describe(const Sql& statement, const QETable* known) {
    const auto held = lockForJob(lock_);
    // Preparing alone wouldn't notice that another program has changed the tables.
    run(u"SELECT count(*) FROM sqlite_master");
    const SqliteStatement prepared = prepare(statement);
    std::vector<QEField> fields;
    std::vector<int> untyped;
    for (int column = 0; column < sqlite3_column_count(prepared.get()); ++column) {
        const char* declaration = sqlite3_column_decltype(prepared.get(), column);
        CString declared = fromUtf8(declaration ? declaration : "");
        declared.makeLower();
        const CString name = fromUtf8(sqlite3_column_name(prepared.get(), column));
        std::optional<QEField> field = fieldDeclaredAs(declared);
        if (const QEField* before = !field && known ? known->findField(name) : nullptr) {
            field = *before;
            field->nativeType.clear();
        }
        // With nulls for its parameters, a command may have no row to tell by. Other parts of a UNION may
        // have texts.
        if (!field && namesComputedNumber(statement.text, name) && !hasUnion(statement))
            field = fieldOfType(ValueType::number);
        if (!field) untyped.push_back(column);
        fields.push_back(field.value_or(stringField(0)));
        fields.back().name = name;
    }
    // SQLite tells what one part of a UNION declares. Another may have texts of digits in place of numbers.
    if (std::ranges::any_of(fields, isDeclaredFigure)) {
        // In a statement around it, the order of each column would stop all others.
        constexpr std::u16string_view start = u"SELECT * FROM ";
        const Sql source = statement.text.starts_with(start)
                               ? Sql(TextView(statement.text).substr(start.size()))
                               : u"(" + statement + u")";
        const bool isUnion = hasUnion(statement), knowsAll = compiles(u"SELECT DISTINCT * FROM " + source);
        if (isUnion) keepWords(statement, known, fields);
        for (QEField& field : fields) {
            if (isDeclaredFigure(field) && isNumericType(field.type) &&
                (isUnion || (!knowsAll && !knowsOrder(source, field.name))))
                field.nativeType.clear();
        }
    }
    // A word may stand behind numbers, such as "A-17" behind 1001. A column of numbers would lose it. Views
    // and commands may compute long for each row.
    const int mostRows = known && known->kind == QETableKind::table ? 100'000 : 10'000;
    std::vector<int> undecided = untyped;
    for (int row = 0; !undecided.empty() && (row < mostRows || !untyped.empty()) && step(prepared.get());
         ++row) {
        std::erase_if(undecided, [&](int column) {
            const int storageClass = sqlite3_column_type(prepared.get(), column);
            if (storageClass == SQLITE_NULL) return false;
            const bool isFirst = std::erase(untyped, column) > 0;
            if (!isFirst &&
                (storageClass != SQLITE_TEXT || !isWord(sqlite3_column_value(prepared.get(), column))))
                return false;
            QEField& field = fields[static_cast<std::size_t>(column)];
            field.type = typeOfSqliteValue(storageClass);
            field.length = fieldOfType(field.type).length;
            return field.type != ValueType::number;
        });
    }
    for (const int column : untyped) {
        QEField& field = fields[static_cast<std::size_t>(column)];
        if (!calculatesNumber(statement.text, field.name) && !namesComputedNumber(statement.text, field.name))
            continue;
        field.type = ValueType::number;
        field.length = fieldOfType(field.type).length;
    }
    return fields;
}

bool SqliteLink::compiles(const Sql& statement) {
    sqlite3_stmt* made = nullptr;
    sqlite3_prepare_v2(database_.get(), toUtf8(statement.text).c_str(), -1, &made, nullptr);
    return SqliteStatement(made) != nullptr;
}

bool SqliteLink::knowsOrder(const Sql& source, TextView column) {
    const CString name = sqliteDialect()->quoted(column);
    return compiles(u"SELECT " + name + u" = " + name + u" FROM " + source);
}

CString SqliteLink::collationFor(const QELink& link) {
    const auto held = lockForJob(lock_);
    const auto isKnown = [&](const QEColumn& end) {
        return end.table->kind == QETableKind::command ||
               knowsOrder(sqliteDialect()->quoted(end.table->name), end.field.name);
    };
    return isKnown(link.from) && isKnown(link.to) ? u"" : u"NOCASE";
}

bool SqliteLink::writesAlike(const QELink& link) {
    const ValueType type = link.from.field.type;
    if (type != link.to.field.type || !isMomentType(type)) return false;
    Sql values;
    for (const QEColumn* end : {&link.from, &link.to}) {
        if (end->table->kind == QETableKind::command) return false;
        const CString name = sqliteDialect()->quoted(end->field.name);
        values.add(u"SELECT " + name + u" AS v FROM " + sqliteDialect()->quoted(end->table->name) +
                       u" WHERE " + name + u" IS NOT NULL",
                   u" UNION ALL ");
    }
    const auto held = lockForJob(lock_);
    const SqliteStatement state = prepare(u"PRAGMA data_version");
    step(state.get());
    if (const int now = sqlite3_column_int(state.get(), 0); now != stateOfAlike_) {
        alike_.clear();
        stateOfAlike_ = now;
    }
    const auto [known, isNew] = alike_.try_emplace(values.text);
    if (isNew) known->second = haveOneForm(values, type);
    return known->second;
}

bool SqliteLink::haveOneForm(const Sql& moments, ValueType type) {
    const SqliteStatement any = prepare(moments + u" LIMIT 1");
    if (!step(any.get())) return true;
    QEValue first;
    readSqliteValue(sqlite3_column_value(any.get(), 0), first);
    const std::u16string form = first.kind == QEValue::Kind::text ? formOfMoment(first.text, type) : u"";
    if (form.empty()) return false;
    Sql others = u"SELECT 1 FROM (" + moments + u") WHERE v NOT GLOB ? LIMIT 1";
    others.values.push_back(QEValue::ofText(form));
    return !step(prepare(others).get());
}

void SqliteLink::addTextRules(const QETextRules& rules) {
    const auto held = lockForJob(lock_);
    if (hasTextRules_) return;
    check(registerTextRules(database_.get(), rules, isUtf8_));
    check(registerTextRules(database_.get(), *rules.others, isUtf8_));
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

void SqliteLink::addTable(const CString& name, const std::vector<QEField>& columns, Cursor& rows) {
    const auto held = lockForJob(lock_);
    Sql declarations, marks;
    for (const QEField& column : columns) {
        // The types let a number be linked with a text of digits, as it can in a file. A division rounds 5 in
        // a column of whole numbers, and 5.0 in no other.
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
    run(u"CREATE TABLE " + table + u" (" + declarations + u")");
    run(u"BEGIN");
    const SqliteStatement insert = prepare(u"INSERT INTO " + table + u" VALUES (" + marks + u")");
    for (std::vector<QEValue> row(columns.size()); rows.fetch(row);) {
        if (isJobCancelled()) failAsCancelled();
        for (std::size_t i = 0; i < row.size(); ++i) convertValue(row[i], columns[i].type, columns[i].length);
        bind(insert.get(), row);
        step(insert.get());
        sqlite3_reset(insert.get());
    }
    run(u"COMMIT");
}

}  // namespace

LinkPtr openSqliteFile(const CString& path) {
    if (path.empty() || path.find(u'\0') >= 0)
        fail(u"No database file is named. Set the table's location to the file.", engine_result::cannotOpen);
    // SQLite takes names such as ":memory:" and "file:..." for something else.
    const std::string native = nativePath(path);
    return makeForThisProcess<SqliteLink>(native.starts_with('/') ? native : "./" + native);
}

bool isFileThere(const CString& path) {
    return !path.empty() && fileIdentity(nativePath(path));
}

// SQLite must look for itself: closing the file any other way would end the locks that this process has on
// it.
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
