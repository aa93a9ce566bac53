// Where the SQL of databases differs, and how far each can compare values the way a report does.
#pragma once

#include "database/engine/engine_query.h"
#include "database/engine/sql_tokens.h"
#include "query_engine/sql/statement.h"
#include "query_engine/sql/value_cells.h"

namespace varnock::engine {

// A column or expression as it stands in a statement.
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

// Makes a value a part of a statement: bound, or written out.
using ValueWriter = std::function<Sql(const QEValue&)>;

// As it stands here it is the careful dialect, for servers of which nothing is known. What answers none can't
// be done without the risk of losing a row.
class Dialect {
public:
    // A blank for a database that knows no quoted names.
    explicit Dialect(char16_t quote = u'"') : quote_(quote) {}
    virtual ~Dialect() = default;

    // Whether its sorts, groups and conditions give just what the report's own would.
    virtual bool isExact() const { return false; }
    // Whether the database calls the report's own comparison, so that there is no doubt about its rows.
    virtual bool asksReport() const { return false; }
    // Whether conditions stand as they are given, with no regard to what a report makes of the values.
    virtual bool keepsOwnComparison() const { return false; }
    // Whether a column may hold any value, whatever its type: a text, which the report reads in its own way
    // or as null, or a fraction among whole numbers.
    virtual bool hasLooseTypes() const { return false; }
    // Whether a command or procedure can stand where a table does.
    virtual bool nestsQueries() const { return false; }

    // Whether it can join two tables so that both keep all their rows.
    virtual bool joinsFully() const { return true; }

    // What an author's text, which isn't empty, begins with.
    virtual SqlToken firstToken(TextView text) const { return firstSqlToken(text); }

    CString quoted(TextView name) const;
    virtual CString literal(const QEValue& value) const;
    virtual Sql concatenation(const Sql& first, const Sql& second) const;
    virtual Sql argument(const QEParameter&, Sql value) const { return value; }
    // The value of a command's parameter that stands outside quotes.
    virtual QEValue unquoted(const QEValue& value) const { return value; }
    // Ends a query of which only the columns matter.
    virtual TextView withoutRows() const { return u" WHERE 0 = 1"; }
    // Answers a statement that has the columns of the table, for a user who may read only some of them; null
    // for any other. Empty where that can't be asked.
    virtual Sql columnsByCatalogue(const QETable&, TextView /*source*/) const { return {}; }
    // Whether that statement lacks the columns that the user may not read.
    virtual bool hidesColumns() const { return false; }

    // In the list of columns.
    virtual Sql selected(const Term& term) const { return term.sql; }
    // What a link compares of the column, where the database would refuse to compare it with the other one as
    // it is, or would do so in another way than reports.
    virtual std::optional<Sql> linked(const Term&, const QEField& /*other*/) const { return {}; }
    // Stands beside a text in distinct rows, and differs where the column's collation takes for equal what
    // the report shows as different.
    virtual std::optional<Sql> distinguishing(const Term&) const { return {}; }
    // Null just where the report reads a null.
    virtual Sql nullable(const Term& term) const { return term.sql; }
    virtual Sql isNull(const Term& term) const { return nullable(term) + u" IS NULL"; }
    virtual Sql isNotNull(const Term& term) const { return nullable(term) + u" IS NOT NULL"; }
    // Compares as the report's value does.
    virtual std::optional<Sql> comparable(const Term&) const { return {}; }
    // Less than 0, 0 or more where the comparable term comes before the value, is the same or comes behind
    // it. None where the two are compared as they are.
    virtual std::optional<Sql> orderAgainst(const Term&, const QEValue&, const ValueWriter&) const {
        return {};
    }
    // Like `comparable`, for a number that is compared with another field.
    virtual std::optional<Sql> rounded(const Term&) const { return {}; }
    // Whether the term lies in one of many joined cells, without going through them all.
    virtual std::optional<Sql> isWithin(const Term& term, std::span<const ValueCell> cells,
                                        const ValueWriter& write) const;
    // The bare term, which an index can serve; none unless the database orders its values as the report does,
    // or more finely, such as by fractions of seconds.
    virtual std::optional<Sql> indexable(const Term& term) const;
    // A condition that no more than this share of the rows should meet, where the database would expect more,
    // and so pass over its index or begin with the wrong table.
    virtual Sql rare(const Sql& condition, TextView /*share*/) const { return condition; }
    // A plain test that all rows pass whose value lies between the two, either of which may be open, and few
    // others; empty where it spares nothing.
    virtual Sql roughly(const Term&, const QEBound& /*low*/, const QEBound& /*high*/,
                        const ValueWriter&) const {
        return {};
    }
    // Stands beside a lower bound of an indexable term that has no upper one.
    virtual Sql openEnd(const Term&) const { return {}; }
    // A text that is compared with a comparable term.
    virtual Sql comparableText(const Term&, TextView text, const ValueWriter& write) const {
        return write(QEValue::ofText(text));
    }
    virtual std::optional<Sql> like(const Term&, TextView /*pattern*/, const ValueWriter&) const {
        return {};
    }
    virtual std::optional<Sql> startsWith(const Term&, TextView /*prefix*/, const ValueWriter&) const {
        return {};
    }

    // For GROUP BY and ORDER BY.
    virtual Sql key(const Term& term) const { return comparable(term).value_or(term.sql); }
    virtual TextView direction(bool descending) const { return descending ? u" DESC" : u""; }
    virtual Sql summary(const Term& term, QESummary operation) const;

protected:
    static CString textLiteral(TextView text);
    // "SUM(argument)"
    static Sql callOf(QESummary operation, const Sql& argument);

private:
    char16_t quote_;
};

}  // namespace varnock::engine
