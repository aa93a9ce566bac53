// How a query is run: by the one database of its tables, or over copies of them in a temporary store.
#pragma once

#include "query_engine/drivers/driver.h"
#include "query_engine/sql/sql_writer.h"

namespace varnock::engine {

// Where columns of a command share a name. The names that they got go by position, so the command must still
// have the same ones.
void nameSharedColumns(SqlWriter& writer, Link& link, const QETable& table, const QEArguments& arguments);

// Stands by itself: the query and its tables may change afterwards.
class QueryPlan {
public:
    QueryPlan(const QEQuery& query, ValueForm form);

    // The shapes in which the report wants the columns.
    const std::vector<QEField>& columns() const noexcept { return request_.columns; }
    // Those that go to databases.
    std::vector<CString> statements() const;
    std::unique_ptr<Cursor> open(const std::stop_token& stop) const;

private:
    struct Copy {
        LinkPtr link;
        Request request;
    };

    // None where the request goes to the copies.
    LinkPtr link_;
    Request request_;
    std::vector<Copy> copies_;
};

}  // namespace varnock::engine
