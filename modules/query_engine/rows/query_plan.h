// How a query is run: by the one database of its tables, or over copies of them in a temporary store.
#pragma once

#include "query_engine/drivers/driver.h"
#include "query_engine/sql/sql_writer.h"

namespace varnock::engine {

// For a command whose columns share names. Its fields tell them apart by their positions, so the command must
// still have the same columns.
void nameSharedColumns(SqlWriter& writer, Link& link, const QETable& table, const QEArguments& arguments);

// Stands by itself: the query and its tables may change afterwards.
class QueryPlan {
public:
    QueryPlan(const QEQuery& query, ValueForm form);

    // With the types and lengths that the report wants.
    const std::vector<QEField>& columns() const noexcept { return request_.columns; }
    bool selectsAsReport() const noexcept { return request_.selectsAsReport; }
    // Those that go to databases, and whether they name all conditions of the selection.
    std::vector<CString> statements() const;
    bool holdsSelection() const noexcept { return holdsSelection_; }
    std::unique_ptr<Cursor> open() const;

private:
    struct Copy {
        LinkPtr link;
        Request request;
        std::vector<QEField> columns;  // as the store has them
    };

    // None where the request goes to the copies.
    LinkPtr link_;
    Request request_;
    std::vector<Copy> copies_;
    bool holdsSelection_ = false;
};

}  // namespace varnock::engine
