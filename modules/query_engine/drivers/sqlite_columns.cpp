#include "query_engine/drivers/sqlite_columns.h"

#include "platform/text/code_page.h"
#include "query_engine/drivers/sqlite_functions.h"
#include "query_engine/drivers/sqlite_link.h"
#include "query_engine/drivers/sqlite_query_text.h"
#include "query_engine/drivers/sqlite_types.h"
#include "query_engine/values.h"

namespace varnock::engine {

namespace {

bool hasUnion(SqliteDatabase& database, const Sql& statement) {
    const SqliteStatement plan = database.prepare(u"EXPLAIN QUERY PLAN " + statement);
    while (database.step(plan.get())) {
        const auto* detail = reinterpret_cast<const char*>(sqlite3_column_text(plan.get(), 3));
        // SQLite's plan has "COMPOUND QUERY" for a UNION, and "MERGE" for a sorted one.
        if (detail &&
            (std::string_view(detail) == "COMPOUND QUERY" || std::string_view(detail).starts_with("MERGE (")))
            return true;
    }
    return false;
}

// Returns the field for the column's declared type, or else the one in `known`, or none.
std::optional<QEField> declaredField(sqlite3_stmt* prepared, int column, const QETable* known) {
    const char* declaration = sqlite3_column_decltype(prepared, column);
    CString declared = fromUtf8(declaration ? declaration : "");
    declared.makeLower();
    const CString name = fromUtf8(sqlite3_column_name(prepared, column));
    std::optional<QEField> field = fieldDeclaredAs(declared);
    if (const QEField* before = !field && known ? known->findField(name) : nullptr) {
        field = *before;
        field->nativeType.clear();
    }
    return field;
}

void setType(QEField& field, ValueType type) {
    field.type = type;
    field.length = fieldOfType(type).length;
}

// Whether SQLite knows the column's collation. Programs for music and genealogy, for instance, declare
// columns with collations of their own.
bool knowsOrder(const SqliteDatabase& database, const Sql& source, TextView column) {
    const CString name = sqliteDialect()->quoted(column);
    return database.compiles(u"SELECT " + name + u" = " + name + u" FROM " + source);
}

QEValue valueIn(sqlite3_stmt* row, int column) {
    QEValue value;
    readSqliteValue(sqlite3_column_value(row, column), value);
    return value;
}

// Whether a column of this type would lose the value, which would become null or, like the code "007",
// incomplete. False for 0 and days such as '0000-00-00', which mean that there is no value.
bool isLostAs(ValueType type, QEValue value) {
    const TextView word = trimmed(value.text);
    if (value.kind != QEValue::Kind::text) {
        if (!value.isNumber() || value.number() == 0) return false;
    } else if (word.empty() || (isMomentType(type) && !formOfMoment(word, ValueType::date).empty())) {
        return false;
    } else if (isNumericType(type)) {
        constexpr std::size_t digitsOfNumber = 15;
        const bool isLong =
            word.size() > digitsOfNumber && word.find_first_not_of(u"0123456789") == TextView::npos;
        if (isLong || isCode(word)) return true;
    }
    convertValue(value, type, 0);
    return value.isNull();
}

// Whether the value is a word. An unreadable date or time doesn't count as one.
bool isWord(const QEValue& value, ValueType type = ValueType::number) {
    return value.kind == QEValue::Kind::text && isLostAs(type, value) &&
           !(isMomentType(type) && isAsciiDigit(trimmed(value.text).front()));
}

// Whether the column is declared for numbers, dates or the like.
bool isDeclaredFigure(const QEField& field) {
    const ValueType type = plainType(field.type);
    return type != ValueType::string && type != ValueType::blob && !field.nativeType.empty();
}

// Returns the SQL that calculates the columns: a command's or expression's own text, or a view's definition.
CString authorsText(SqliteDatabase& database, const Sql& statement, const QETable* known) {
    if (!known || known->kind == QETableKind::command) return TextView(statement.text);
    Sql question = u"SELECT sql FROM sqlite_master WHERE type = 'view' AND name = ? COLLATE NOCASE";
    question.values.push_back(QEValue::ofText(known->name));
    const SqliteStatement view = database.prepare(question);
    return database.step(view.get()) ? CString(TextView(valueIn(view.get(), 0).text)) : CString();
}

// Turns columns declared as numbers or dates into texts if most of their first values are words, because a
// report would otherwise show little but nulls. SQLite accepts any value in any column, and some programs
// store words in columns of whole numbers, or dates in a local form. In a UNION, a single word such as
// "Total" is enough, because it shows that one part has texts.
void keepWords(SqliteDatabase& database, const Sql& statement, const QETable* known, bool isUnion,
               std::vector<QEField>& fields) {
    struct Column {
        QEField& field;
        int place, lost = 0, others = 0;
    };
    const auto makeText = [](QEField& field) {
        const CString name = field.name;
        field = stringField(0);
        field.name = name;
    };
    const SqliteQueryText text(statement.text);
    std::vector<Column> columns;
    for (QEField& field : fields) {
        if (!isDeclaredFigure(field)) continue;
        const QEField* const before = known ? known->findField(field.name) : nullptr;
        // A column that is text in the report stays text, because the table may be empty now. A new column
        // becomes text if the query itself has a word for it, as in 'Total' AS name, because a command whose
        // parameters are null may return no rows to look at.
        if (before ? before->type == ValueType::string && before->nativeType.empty()
                   : isWord(QEValue::ofText(text.textNamed(field.name)), field.type)) {
            makeText(field);
        } else if (!before || before->type == ValueType::string) {
            columns.push_back({field, static_cast<int>(&field - fields.data())});
        }
    }
    if (columns.empty()) return;
    const auto [maxRows, maxSteps] = isUnion ? std::pair(10'000, 5'000'000) : std::pair(100, 100'000);
    const SqliteStatement rows = database.prepare(statement);
    const SqliteDatabase::ShortLook look(database, maxSteps);
    for (int row = 0; row < maxRows && sqlite3_step(rows.get()) == SQLITE_ROW; ++row) {
        for (auto& [field, place, lost, others] : columns) {
            const QEValue value = valueIn(rows.get(), place);
            if (value.isNull()) continue;
            ++(isLostAs(field.type, value) ? lost : others);
            if (isUnion && isWord(value, field.type)) lost = maxRows;
        }
    }
    for (const Column& column : columns) {
        if (column.lost > column.others) makeText(column.field);
    }
}

// Checks the values of columns that are declared as numbers or dates, because SQLite accepts any value there.
// Clears the native type of a number column if conditions can't compare its stored values directly.
void checkDeclaredFigures(SqliteDatabase& database, const Sql& statement, const QETable* known,
                          std::vector<QEField>& fields) {
    if (std::ranges::none_of(fields, isDeclaredFigure)) return;
    // Tests the columns in the table itself if possible. In a nested query, one column with an unknown
    // collation would make the test of every column fail.
    constexpr std::u16string_view start = u"SELECT * FROM ";
    const Sql source = statement.text.starts_with(start) ? Sql(TextView(statement.text).substr(start.size()))
                                                         : u"(" + statement + u")";
    // In a UNION, SQLite returns the declared types of one part only. Another part may have texts of digits
    // instead of numbers.
    const bool isUnion = hasUnion(database, statement),
               knowsAll = database.compiles(u"SELECT DISTINCT * FROM " + source);
    keepWords(database, statement, known, isUnion, fields);
    for (QEField& field : fields) {
        if (isDeclaredFigure(field) && isNumericType(field.type) &&
            (isUnion || (!knowsAll && !knowsOrder(database, source, field.name))))
            field.nativeType.clear();
    }
}

}  // namespace

std::vector<QEField> describeSqliteColumns(SqliteDatabase& database, const Sql& statement,
                                           const QETable* known) {
    // Reads the schema, because preparing alone wouldn't notice that another program has changed the tables.
    database.run(u"SELECT count(*) FROM sqlite_master");
    const SqliteStatement prepared = database.prepare(statement);
    std::vector<QEField> fields;
    std::vector<int> untyped;
    for (int column = 0; column < sqlite3_column_count(prepared.get()); ++column) {
        const std::optional<QEField> field = declaredField(prepared.get(), column, known);
        if (!field) untyped.push_back(column);
        fields.push_back(field.value_or(stringField(0)));
        fields.back().name = fromUtf8(sqlite3_column_name(prepared.get(), column));
    }
    checkDeclaredFigures(database, statement, known, fields);

    const CString written = untyped.empty() ? CString() : authorsText(database, statement, known);
    SqliteQueryText text(written);
    std::erase_if(untyped, [&](int column) {
        QEField& field = fields[static_cast<std::size_t>(column)];
        const bool isNumber = text.calculatesNumber(field.name);
        if (isNumber) setType(field, ValueType::number);
        return isNumber;
    });

    // Takes the type from the first value. Then looks for words after numbers, such as "A-17" after 1001,
    // because a column of numbers would lose them. Views and commands may take long to compute each row, so
    // fewer rows are read.
    const int maxRows = known && known->kind == QETableKind::table ? 100'000 : 10'000;
    std::vector<int> undecided = untyped;
    for (int row = 0;
         !undecided.empty() && (row < maxRows || !untyped.empty()) && database.step(prepared.get()); ++row) {
        std::erase_if(undecided, [&](int column) {
            const int storageClass = sqlite3_column_type(prepared.get(), column);
            if (storageClass == SQLITE_NULL) return false;
            const bool isFirst = std::erase(untyped, column) > 0;
            if (!isFirst && (storageClass != SQLITE_TEXT || !isWord(valueIn(prepared.get(), column))))
                return false;
            const ValueType type = typeOfSqliteValue(storageClass);
            setType(fields[static_cast<std::size_t>(column)], type);
            return type != ValueType::number;
        });
    }
    return fields;
}

bool sqliteIgnoresCase(SqliteDatabase& database, const Sql& statement, TextView column) {
    // Adds a text to the column with UNION, so that the comparison uses the column's collation.
    const Sql question = u"SELECT 1 FROM (SELECT " + Sql(sqliteDialect()->quoted(column)) + u" AS v FROM (" +
                         statement + u") WHERE 0 UNION ALL SELECT 'A') WHERE v = 'a'";
    // Assumes that unknown collations ignore case, because most of them do.
    return !database.compiles(question) || database.step(database.prepare(question).get());
}

CString sqliteCollationFor(const SqliteDatabase& database, const QELink& link) {
    const auto isKnown = [&](const QEColumn& end) {
        return end.table->kind == QETableKind::command ||
               knowsOrder(database, sqliteDialect()->quoted(end.table->name), end.field.name);
    };
    return isKnown(link.from) && isKnown(link.to) ? u"" : u"NOCASE";
}

bool SqliteMoments::areWrittenAlike(SqliteDatabase& database, const QELink& link) {
    const ValueType type = link.from.field.type;
    if (type != link.to.field.type || !isMomentType(type)) return false;
    Sql moments;
    for (const QEColumn* end : {&link.from, &link.to}) {
        if (end->table->kind == QETableKind::command) return false;
        const CString name = sqliteDialect()->quoted(end->field.name);
        moments.add(u"SELECT " + name + u" AS v FROM " + sqliteDialect()->quoted(end->table->name) +
                        u" WHERE " + name + u" IS NOT NULL",
                    u" UNION ALL ");
    }
    const SqliteStatement version = database.prepare(u"PRAGMA data_version");
    database.step(version.get());
    if (const int now = sqlite3_column_int(version.get(), 0); now != state_) {
        known_.clear();
        state_ = now;
    }
    if (const auto known = known_.find(moments.text); known != known_.end()) return known->second;

    const auto isOneForm = [&] {
        const SqliteStatement any = database.prepare(moments + u" LIMIT 1");
        if (!database.step(any.get())) return true;
        const QEValue first = valueIn(any.get(), 0);
        const std::u16string form = first.kind == QEValue::Kind::text ? formOfMoment(first.text, type) : u"";
        if (form.empty()) return false;
        Sql others = u"SELECT 1 FROM (" + moments + u") WHERE v NOT GLOB ? LIMIT 1";
        others.values.push_back(QEValue::ofText(form));
        return !database.step(database.prepare(others).get());
    };
    return known_[moments.text] = isOneForm();
}

}  // namespace varnock::engine
