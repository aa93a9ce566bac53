// The writer of SQL statements for queries. Names are always quoted and qualified, and values never become
// SQL that is run.
#pragma once

#include <span>
#include <unordered_map>
#include <unordered_set>

#include "query_engine/sql/dialect.h"

namespace varnock::engine {

enum class ValueForm { bound, writtenOut };

// Calls the function for every column, expression and summary that the query names outside its links.
void forEachOperand(const QEQuery& query, const std::function<void(const QEOperand&)>& visit);
// Returns the query's tables, each once, with the linked ones first.
std::vector<QETablePtr> tablesOf(const QEQuery& query);
// Returns a table's name in a temporary store: `index` is its index in the query, or 0 for a host's rows.
CString storedTableName(std::size_t index = 0);

struct SelectStatement : Sql {
    // The position after the WHERE clause in the text, or 0 without such a clause.
    std::size_t conditionsEnd = 0;
    // Whether tables are joined inside parentheses. In SQLite, the rowids of these tables can't be used
    // outside the parentheses.
    bool nestsJoins = false;
    // Whether the statement contains all conditions of the selection.
    bool holdsSelection = false;
    // Whether the statement returns exactly the rows that pass the report's own test.
    bool selectsAsReport = false;
};

class SqlWriter {
public:
    SqlWriter(const Dialect& dialect, ValueForm form);
    // Sets the names of all columns of a command, in their order, for statements that use it as a table.
    void nameColumns(const QETable& command, std::vector<CString> names) {
        columnNames_[&command] = std::move(names);
    }
    // Makes statements read the expression's value from `place`, such as a column, instead of computing it.
    void placeExpression(const QEExpression& expression, Sql place) {
        places_[expression.text] = std::move(place);
    }
    // Makes the link compare by this collation.
    void compareBy(const QELink& link, CString collation) { collations_[&link] = std::move(collation); }
    // Makes the link compare its columns without converting them.
    void compareAsWritten(const QELink& link) { linksAsWritten_.insert(&link); }
    // Makes queries of one table return a single row of nulls, as an outer join does if it finds no row.
    void readMissingRow() { readsMissingRow_ = true; }

    // Returns the statement for a query. With `fromCopies`, reads each table's copy in a temporary store.
    SelectStatement select(const QEQuery& query, bool fromCopies = false,
                           std::span<const CString> columnNames = {}) const;
    // Returns a statement that has the table's columns, and as few rows as possible.
    Sql describe(const QETable& table, const QEArguments& arguments) const;
    // Returns a statement that has the column. Names no other column of a table, because the user may not be
    // allowed to read them.
    Sql describe(const QEColumn& column, const QEArguments& arguments) const;
    Sql describe(const QEExpression& expression) const;
    // Whether the table is a command or procedure that can only run by itself, not inside another statement.
    bool standsAlone(const QETable& table) const;
    // Returns the SQL that stands for the table in a statement, or the whole statement of a table that
    // `standsAlone`.
    Sql source(const QETable& table, const QEArguments& arguments) const;
    Sql column(const QEColumn& column) const;
    // Whether the link compares converted values instead of its columns.
    bool convertsEndsOf(const QELink& link) const;

private:
    struct JoinedTables : Sql {
        bool nestsJoins = false;
    };
    // Returns what the link compares in place of a value of its column, or none if it compares the value
    // itself.
    std::optional<Sql> linked(const Sql& value, const QEColumn& column, const QELink& link) const;
    Sql linkCondition(const QELink& link, bool areCopies) const;
    // Appends a join with a list of the column's distinct values, each beside its converted form. The link
    // compares the converted forms. The returned condition then finds the rows by the plain values, so that
    // an index on the column can still be used. `rows` is the SQL of the column's table.
    Sql joinValues(const QELink& link, const QETablePtr& joined, const Sql& rows, TextView words,
                   Sql& text) const;
    JoinedTables from(const QEQuery& query, bool fromCopies) const;
    Sql valueOf(const QEOperand& operand) const;

    const Dialect& dialect_;
    const ValueForm form_;
    ValueWriter write_;
    std::unordered_map<const QETable*, std::vector<CString>> columnNames_;
    std::unordered_map<CString, Sql> places_;
    std::unordered_map<const QELink*, CString> collations_;
    std::unordered_set<const QELink*> linksAsWritten_;
    bool readsMissingRow_ = false;
};

}  // namespace varnock::engine
