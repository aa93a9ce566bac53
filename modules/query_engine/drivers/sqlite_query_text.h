// What the text of a query tells of its columns: SQLite knows no types of what it calculates, and a command
// may have no rows at first.
#pragma once

#include <initializer_list>
#include <map>
#include <optional>
#include <vector>

#include "database/engine/sql_tokens.h"

namespace varnock::engine {

class SqliteQueryText {
public:
    // That of a query or of what creates a view, which has to outlive this.
    explicit SqliteQueryText(TextView statement);

    // Whether the column is calculated in a way that gives numbers only.
    bool calculatesNumber(TextView column);
    // The text to which a query gives that name: "Total" for "'Total' AS name". Empty for anything else.
    TextView textNamed(TextView column) const;

private:
    struct Token : SqlToken {
        // Behind the end of what begins with this one, be it a parenthesis or CASE.
        std::size_t next;
    };
    struct Range {
        std::size_t begin, end;
    };
    struct Column {
        TextView name;
        Range expression;
    };
    // What stands between one UNION and the next.
    struct Part {
        std::vector<Column> columns;
        Range sources;
    };
    using Words = std::initializer_list<TextView>;

    bool isAny(std::size_t token, const Words& words) const;
    bool isNamed(std::size_t token, TextView name) const;
    bool isOperator(std::size_t token) const;
    bool closes(std::size_t token, std::size_t opening) const;
    bool isQuery(std::size_t opening) const;
    std::size_t find(Range range, const Words& words) const;
    std::vector<Range> split(Range range, const Words& separators) const;
    Range inside(std::size_t opening) const { return {opening + 1, tokens_[opening].next - 1}; }
    Column columnIn(Range text) const;
    const std::vector<Part>& partsOf(Range query);

    // Without a name, it is the first column.
    bool isNumber(Range query, std::optional<TextView> column);
    bool isNumber(Range expression, Range sources);
    bool isOperandNumber(std::size_t operand, Range sources);
    bool isNumberOf(Range sources, TextView table, TextView column);

    std::vector<Token> tokens_;
    // The queries behind WITH.
    std::vector<std::pair<TextView, std::size_t>> named_;
    std::map<std::size_t, std::vector<Part>> parts_;
    // Queries can name themselves.
    int steps_ = 0;
};

}  // namespace varnock::engine
