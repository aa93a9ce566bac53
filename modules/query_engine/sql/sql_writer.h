// The statements of queries. Names are always quoted and qualified, and values never become text that is run.
#pragma once

#include <span>
#include <unordered_map>
#include <unordered_set>

#include "query_engine/sql/dialect.h"

namespace varnock::engine {

enum class ValueForm { bound, writtenOut };

// Calls the function for every column, expression and summary that the query names outside its links.
void forEachOperand(const QEQuery& query, const std::function<void(const QEOperand&)>& visit);
// Each once, the linked ones first.
std::vector<QETablePtr> tablesOf(const QEQuery& query);
// The name of the table in a temporary store that holds the rows of a host, or of the query's table at that
// place.
CString storedTableName(std::size_t place = 0);

struct SelectStatement : Sql {
    // The place in the text behind the WHERE clause; 0 where it has none.
    std::size_t conditionsEnd = 0;
    // Whether tables are joined in parentheses, out of which SQLite passes no rowids.
    bool nestsJoins = false;
    // Whether it names all conditions of the selection.
    bool holdsSelection = false;
    // Whether it gives just those rows that pass the report's own test.
    bool selectsAsReport = false;
};

class SqlWriter {
public:
    SqlWriter(const Dialect& dialect, ValueForm form);
    // All columns of a command, in their order, get these names where it stands as a table.
    void nameColumns(const QETable& command, std::vector<CString> names) {
        columnNames_[&command] = std::move(names);
    }
    // Statements then find the expression's value there, and don't compute it.
    void placeExpression(const QEExpression& expression, Sql place) {
        places_[expression.text] = std::move(place);
    }
    // The link then compares by this collation.
    void compareBy(const QELink& link, CString collation) { collations_[&link] = std::move(collation); }
    // The link then compares the columns as they stand.
    void compareAsWritten(const QELink& link) { linksAsWritten_.insert(&link); }
    // Queries of one table then give one row: that of nulls which an outer join has where it finds none.
    void readMissingRow() { readsMissingRow_ = true; }

    // With `fromCopies`, each table stands in a temporary store.
    SelectStatement select(const QEQuery& query, bool fromCopies = false,
                           std::span<const CString> columnNames = {}) const;
    // A statement that has the columns of the table, and as few rows as may be.
    Sql describe(const QETable& table, const QEArguments& arguments) const;
    // One that has the column. The user may be allowed to read no other one of a table.
    Sql describe(const QEColumn& column, const QEArguments& arguments) const;
    Sql describe(const QEExpression& expression) const;
    // Whether the table is a statement that can only be run as it is; and that statement, or what stands for
    // the table in others.
    bool standsAlone(const QETable& table) const;
    Sql source(const QETable& table, const QEArguments& arguments) const;
    Sql column(const QEColumn& column) const;
    // Whether the link compares something else than its columns as they stand.
    bool convertsEndsOf(const QELink& link) const;

private:
    struct JoinedTables : Sql {
        bool nestsJoins = false;
    };
    // What the link compares of a value of its column; none for the value itself.
    std::optional<Sql> linked(const Sql& value, const QEColumn& column, const QELink& link) const;
    Sql linkCondition(const QELink& link, bool areCopies) const;
    // Joins the values of the column that the link joins, each with what is compared of it, so that an index
    // still serves that column. `rows` are those of its table; the answer is the condition on them.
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
