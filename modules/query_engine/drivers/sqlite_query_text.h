// The analysis of a query's text for the types of its columns. SQLite has no types for calculated columns,
// and a command may have no rows at first.
#pragma once

#include <initializer_list>
#include <map>
#include <optional>
#include <vector>

#include "database/engine/sql_tokens.h"

namespace varnock::engine {

class SqliteQueryText {
public:
    // `statement` is a query or the definition of a view. Its text must outlive this object.
    explicit SqliteQueryText(TextView statement);

    // Whether the column is calculated in a way that gives numbers only.
    bool calculatesNumber(TextView column);
    // Returns the literal text that the query gives this name, such as "Total" for "'Total' AS name", or an
    // empty text.
    TextView textNamed(TextView column) const;

private:
    struct Token : SqlToken {
        // The index after this token or, for an opening parenthesis or CASE, after its end.
        std::size_t next;
    };
    struct Range {
        std::size_t begin, end;
    };
    struct Column {
        TextView name;
        Range expression;
    };
    // One of the queries that a UNION combines.
    struct Part {
        std::vector<Column> columns;
        Range sources;
    };
    using Words = std::initializer_list<TextView>;

    bool isAny(std::size_t token, const Words& words) const;
    // Returns the token after an optional AS.
    std::size_t skipAs(std::size_t token) const;
    bool isNamed(std::size_t token, TextView name) const;
    bool isOperator(std::size_t token) const;
    bool closes(std::size_t token, std::size_t opening) const;
    bool isQuery(std::size_t opening) const;
    std::size_t find(Range range, const Words& words) const;
    std::vector<Range> split(Range range, const Words& separators) const;
    Range inside(std::size_t opening) const { return {opening + 1, tokens_[opening].next - 1}; }
    Column columnIn(Range text) const;
    const std::vector<Part>& partsOf(Range query);

    // Whether the query's column gives only numbers. Without a name, checks the first column.
    bool isNumber(Range query, std::optional<TextView> column);
    bool isNumber(Range expression, Range sources);
    bool isOperandNumber(std::size_t operand, Range sources);
    bool isNumberOf(Range sources, TextView table, TextView column);

    std::vector<Token> tokens_;
    // The names of queries after WITH, and the index at which each query begins.
    std::vector<std::pair<TextView, std::size_t>> named_;
    std::map<std::size_t, std::vector<Part>> parts_;
    // Limits the analysis, because queries can refer to themselves.
    int steps_ = 0;
};

}  // namespace varnock::engine
