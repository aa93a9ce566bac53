// What is asked of a database, in no dialect of SQL.
#pragma once

#include <functional>
#include <optional>

#include "database/engine/engine_tables.h"

namespace varnock {

// In the database's own SQL, as the report has it.
struct QEExpression {
    CString name;
    CString text;
    QEConnectionPtr connection;
    std::vector<QETablePtr> tables;  // those that the text names
    // The shape of its values, once it is validated.
    QEField result;
};

enum class QESummary : LONG {
    none = 0,
    sum,
    average,
    maximum,
    minimum,
    count,
    distinctCount,
    sampleStandardDeviation,
    populationStandardDeviation,
    sampleVariance,
    populationVariance
};

// A column or an expression, or a summary of one.
struct QEOperand {
    QEColumn column;
    std::shared_ptr<const QEExpression> expression;
    QESummary summary = QESummary::none;
    // How the report sees the values of the column or expression. They are compared in this form too: a
    // date-time that is read as a date has no time, and a string ends where its length does.
    ValueType type = ValueType::string;
    DWORD length = 0;

    const QEField& field() const noexcept { return expression ? expression->result : column.field; }
    // True when the results are values of the column or expression; other summaries give numbers.
    bool picksValue() const noexcept {
        return summary == QESummary::none || summary == QESummary::minimum || summary == QESummary::maximum;
    }
    bool isSame(const QEOperand& other) const noexcept {
        if (summary != other.summary || !expression != !other.expression) return false;
        return expression ? expression->text == other.expression->text : column.isSame(other.column);
    }
};

// A value or another field. With neither it is the open end of a range.
struct QEBound {
    QEValue value;
    std::optional<QEOperand> field;
    bool inclusive = true;

    bool isOpen() const noexcept { return value.isNull() && !field; }
};

struct QERange {
    QEBound low;
    QEBound high;
};

enum class QEOperator : LONG {
    in = 1,
    notIn,
    less,
    greaterOrEqual,
    greater,
    lessOrEqual,
    like,
    notLike,
    startsWith,
    notStartsWith,
    isNull,
    isNotNull
};

struct QECondition {
    QEOperand operand;
    QEOperator comparison = QEOperator::in;
    // One for the four comparisons, any number of values and patterns, none for the tests of null.
    std::vector<QEBound> values;
    // Only for `in` and `notIn`.
    std::vector<QERange> ranges;
};

// A condition, or all or any of its parts. All of nothing is every row, any of nothing no row.
struct QEFilter {
    enum class Kind { all, any, condition };

    Kind kind = Kind::all;
    std::vector<QEFilter> parts;
    QECondition condition;
};

struct QESortKey {
    QEOperand operand;
    bool descending = false;  // nulls come first ascending, last descending
};

// How the report compares texts; a database must compare them alike, or leave that to the report.
struct QETextRules {
    // A maker serves one query. It appends bytes that are in the order of `compare`, and of which only the
    // last is 0.
    using SortKeyMaker = std::function<void(TextView text, std::vector<BYTE>& key)>;

    bool matchCase;
    int (*compare)(TextView a, TextView b);
    SortKeyMaker (*createSortKeyMaker)();
    bool (*isLike)(TextView text, TextView pattern);
    bool (*startsWith)(TextView text, TextView prefix);
    // Those with the other `matchCase`, which a host's own text may ask for.
    const QETextRules* others;
};

// A host's own text in the place of a clause; empty leaves the clause out.
struct QEHostClauses {
    std::optional<CString> from;
    std::optional<CString> where;
    std::optional<CString> orderBy;
};

struct QEQuery {
    // The columns of the rowset, in this order.
    std::vector<QEOperand> fields;
    std::vector<QEOperand> groups;
    std::vector<QESortKey> sorts;
    QEFilter selection;
    // Linked tables are joined in this order; all others that the query names are cross joined.
    std::vector<QELink> links;
    std::vector<QETablePtr> tables;
    QEArguments arguments;
    QEHostClauses hostClauses;
    bool distinct = false;
    DWORD recordLimit = 0;  // 0: no limit
    // Lives as long as the process.
    const QETextRules* textRules = nullptr;
};

}  // namespace varnock
