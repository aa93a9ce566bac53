// The SQL dialects of databases, and how far each database can compare values as a report does.
#pragma once

#include "database/engine/engine_query.h"
#include "database/engine/sql_tokens.h"
#include "query_engine/sql/statement.h"
#include "query_engine/sql/value_cells.h"

namespace varnock::engine {

// A column or expression as it is written in a statement.
struct Term {
    Sql sql;
    const QEOperand& operand;
    bool matchCase;

    bool isText() const noexcept { return plainType(operand.type) == ValueType::string; }
    // A date-time that the report reads as a date or a string.
    bool isFolded() const noexcept {
        return operand.field().type == ValueType::dateTime && operand.type != ValueType::dateTime;
    }
};

// Returns SQL for a value, either as a bound "?" or written out.
using ValueWriter = std::function<Sql(const QEValue&)>;

// The SQL of a database. This base class is the careful dialect for unknown servers. A function returns none
// for something that can't be done without the risk of losing a row.
class Dialect {
public:
    // `quote` encloses names; it is a blank for a database without quoted names.
    explicit Dialect(char16_t quote = u'"') : quote_(quote) {}
    virtual ~Dialect() = default;

    // Whether the database's sorts, groups and conditions give exactly the same results as the report's own.
    virtual bool isExact() const { return false; }
    // Whether the database calls the report's own comparison functions, so that its rows need no further
    // test.
    virtual bool asksReport() const { return false; }
    // Whether conditions are written as they are given, without regard to how a report reads the values.
    virtual bool keepsOwnComparison() const { return false; }
    // Whether a column may contain values of any type: texts, which the report converts or reads as null, or
    // fractions among whole numbers.
    virtual bool hasLooseTypes() const { return false; }
    // Whether a statement can use a command or procedure in place of a table.
    virtual bool nestsQueries() const { return false; }

    // Whether the database has full outer joins, in which both tables keep all their rows.
    virtual bool joinsFully() const { return true; }

    // Returns the first token of an author's text, which must not be empty.
    virtual SqlToken firstToken(TextView text) const { return firstSqlToken(text); }

    CString quoted(TextView name) const;
    virtual CString literal(const QEValue& value) const;
    virtual Sql concatenation(const Sql& first, const Sql& second) const;
    virtual Sql argument(const QEParameter&, Sql value) const { return value; }
    // Returns the value to use for a command's parameter outside quotes.
    virtual QEValue unquoted(const QEValue& value) const { return value; }
    // Returns the end of a query that only has to show its columns, so that it gives no rows.
    virtual TextView withoutRows() const { return u" WHERE 0 = 1"; }
    // Called if the user may not read all columns of the table. Returns a query whose result is a SELECT
    // statement that shows the table's columns nevertheless, or null if there is none. Empty if the database
    // can't be asked.
    virtual Sql columnsByCatalogue(const QETable&, TextView /*source*/) const { return {}; }
    // Whether the statement of `columnsByCatalogue` lacks the columns that the user may not read.
    virtual bool hidesColumns() const { return false; }

    // Returns the term as it is written in the list of columns.
    virtual Sql selected(const Term& term) const { return term.sql; }
    // Returns what a link compares in place of the column. None if the column itself can be compared with
    // `other`.
    virtual std::optional<Sql> linked(const Term&, const QEField& /*other*/) const { return {}; }
    // Returns a column to add to a query for distinct rows. Its values differ for texts that the column's
    // collation treats as equal, but the report shows as different.
    virtual std::optional<Sql> distinguishing(const Term&) const { return {}; }
    // Returns SQL that is null exactly if the report reads the value as null.
    virtual Sql nullable(const Term& term) const { return term.sql; }
    virtual Sql isNull(const Term& term) const { return nullable(term) + u" IS NULL"; }
    virtual Sql isNotNull(const Term& term) const { return nullable(term) + u" IS NOT NULL"; }
    // Returns SQL whose values compare like those of the report.
    virtual std::optional<Sql> comparable(const Term&) const { return {}; }
    // Returns SQL that is less than 0, 0 or greater than 0 if the term comes before the value, is equal or
    // comes after it. None if the value is compared with the `comparable` term directly.
    virtual std::optional<Sql> orderAgainst(const Term&, const QEValue&, const ValueWriter&) const {
        return {};
    }
    // Returns SQL for a number that is compared with another field, rounded to the digits that reports
    // compare.
    virtual std::optional<Sql> rounded(const Term&) const { return {}; }
    // Returns a test whether the term is in one of many cells, which must come from `joinedCells`
    // (value_cells.h). It is faster than comparing the term with each cell.
    virtual std::optional<Sql> isWithin(const Term& term, std::span<const ValueCell> cells,
                                        const ValueWriter& write) const;
    // Returns the bare term, for which the database can use an index. None unless the database sorts its
    // values as the report does, or more finely, such as by fractions of seconds.
    virtual std::optional<Sql> indexable(const Term& term) const;
    // Marks a condition that no more than this share of the rows should meet. The database might otherwise
    // expect more, and ignore its index or begin with the wrong table.
    virtual Sql rare(const Sql& condition, TextView /*share*/) const { return condition; }
    // Returns a simple test that all rows with values from `low` to `high` pass, and few others. Either bound
    // may be open. Empty if the test would save no time.
    virtual Sql roughly(const Term&, const QEBound& /*low*/, const QEBound& /*high*/,
                        const ValueWriter&) const {
        return {};
    }
    // Returns a condition to add if an indexable term has a lower but no upper bound. It excludes stored
    // values that aren't numbers, but sort after them.
    virtual Sql openEnd(const Term&) const { return {}; }
    // Returns SQL for a constant text, converted in the same way as `comparable` converts the term.
    virtual Sql comparableText(const Term&, TextView text, const ValueWriter& write) const {
        return write(QEValue::ofText(text));
    }
    virtual std::optional<Sql> like(const Term&, TextView /*pattern*/, const ValueWriter&) const {
        return {};
    }
    virtual std::optional<Sql> startsWith(const Term&, TextView /*prefix*/, const ValueWriter&) const {
        return {};
    }

    // Returns the term as GROUP BY and ORDER BY use it.
    virtual Sql key(const Term& term) const { return comparable(term).value_or(term.sql); }
    virtual TextView direction(bool descending) const { return descending ? u" DESC" : u""; }
    virtual Sql summary(const Term& term, QESummary operation) const;

protected:
    static CString textLiteral(TextView text);
    // Returns a call such as "SUM(argument)".
    static Sql callOf(QESummary operation, const Sql& argument);

private:
    char16_t quote_;
};

}  // namespace varnock::engine
