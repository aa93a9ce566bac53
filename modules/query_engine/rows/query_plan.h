// The plan of a query, which runs either in the one database of its tables, or on copies of them in a
// temporary store.
#pragma once

#include "query_engine/drivers/driver.h"
#include "query_engine/sql/sql_writer.h"

namespace varnock::engine {

// Gives a command's columns unique names if several share a name. The table's fields know them by position,
// so this fails if the command has other columns than before.
void nameSharedColumns(SqlWriter& writer, Link& link, const QETable& table, const QEArguments& arguments);

// A query that is ready to run. It doesn't depend on the original query and its tables, which may change
// afterwards.
class QueryPlan {
public:
    QueryPlan(const QEQuery& query, ValueForm form);

    // Returns the result's columns, with the types and lengths that the report wants.
    const std::vector<QEField>& columns() const noexcept { return request_.columns; }
    bool selectsAsReport() const noexcept { return request_.selectsAsReport; }
    // Returns the statements that are sent to databases. `holdsSelection` says whether they contain all
    // conditions of the selection.
    std::vector<CString> statements() const;
    bool holdsSelection() const noexcept { return holdsSelection_; }
    std::unique_ptr<Cursor> open() const;

private:
    struct Copy {
        LinkPtr link;
        Request request;
        std::vector<QEField> columns;  // as the temporary store has them
    };

    // The link that runs the request; null if it runs in a temporary store with the `copies_`.
    LinkPtr link_;
    Request request_;
    std::vector<Copy> copies_;
    bool holdsSelection_ = false;
};

}  // namespace varnock::engine
