// A query to a database, independent of any SQL dialect.
#pragma once

#include <functional>
#include <optional>

#include "database/engine/engine_tables.h"

namespace varnock {

// An SQL expression of the report, in the database's own dialect.
struct QEExpression {
    CString name;
    CString text;
    QEConnectionPtr connection;
    std::vector<QETablePtr> tables;  // the tables that `text` names
    // The type and length of the result. Set by `QEEngine::validateExpression`.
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
    // The type and length of the values in the report. Conditions compare the values in this form: a
    // date-time that is read as a date has no time, and a string is cut at this length.
    ValueType type = ValueType::string;
    DWORD length = 0;

    const QEField& field() const noexcept { return expression ? expression->result : column.field; }
    // Whether the results are values of the column or expression, as with a minimum. Other summaries return
    // numbers.
    bool picksValue() const noexcept {
        return summary == QESummary::none || summary == QESummary::minimum || summary == QESummary::maximum;
    }
    bool isSame(const QEOperand& other) const noexcept {
        if (summary != other.summary || !expression != !other.expression) return false;
        return expression ? expression->text == other.expression->text : column.isSame(other.column);
    }
};

// A value or another field to compare with, or neither for the open end of a range.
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
    // One value for comparisons such as `less`, none for `isNull` and `isNotNull`, and any number of values
    // for the other operators.
    std::vector<QEBound> values;
    // Only for `in` and `notIn`.
    std::vector<QERange> ranges;
};

// A condition, or a list of parts of which all or any must be true. Without parts, `all` selects every row
// and `any` none.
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

// How the report compares texts. A database must do so in the same way, or leave the comparison to the
// report.
struct QETextRules {
    // Appends a key for the text: the bytes of keys sort as `compare` sorts the texts, and only the last byte
    // is 0. Each query needs its own maker.
    using SortKeyMaker = std::function<void(TextView text, std::vector<BYTE>& key)>;

    bool matchCase;
    int (*compare)(TextView a, TextView b);
    SortKeyMaker (*createSortKeyMaker)();
    bool (*isLike)(TextView text, TextView pattern);
    bool (*startsWith)(TextView text, TextView prefix);
    // The same rules with the opposite `matchCase`, because a host's own SQL may need either.
    const QETextRules* others;
};

// SQL texts of a host that replace clauses of the query. An empty text leaves the clause out.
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
