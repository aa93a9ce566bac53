// The links between the tables of a report, one for each pair of fields, in the order in which they were
// made.
#pragma once

#include "database/engine/engine_tables.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// The links between two tables; never empty.
struct QELinkList {
    std::vector<QELink> links;

    const QETablePtr& getFromTable() const noexcept { return links.front().from.table; }
    const QETablePtr& getToTable() const noexcept { return links.front().to.table; }
    // Returns the number that hosts have for the kind of link (engine/code_maps.h).
    LONG getLinkJoinType() const noexcept;
    bool joinsSameTables(const QELink& link) const noexcept;
};

class TableLinks {
public:
    TableLinks() = default;
    explicit TableLinks(std::vector<QELink> links) : links_(std::move(links)) {}

    const std::vector<QELink>& all() const noexcept { return links_; }
    // Groups the links by the two tables that they join.
    std::vector<QELinkList> groups() const;
    // Returns the table's columns that have links, each as often as a link uses it.
    std::vector<QEColumn> columnsOf(const QETablePtr& table) const;
    // Returns the tables to which the table is linked, each once.
    std::vector<QETablePtr> neighboursOf(const QETablePtr& table) const;
    // Whether any link is a look-up (see `QEJoinType`).
    bool hasSpecialJoins() const noexcept;

    // Fails if the link joins a table to itself.
    ErrorNumber add(QELink link);
    void removeTable(const QETablePtr& table) { removeBetween(table, table); }
    void removeBetween(const QETablePtr& a, const QETablePtr& b);
    // Replaces a column in all links. If this would link a date with a date-time, the link keeps the type of
    // the old column, so that `checkColumns` reports the changed type until both columns match again.
    void replaceColumn(const QEColumn& old, const QEColumn& present);
    // Replaces a table in all links. Columns that the new table lacks stay in their links.
    void replaceTable(const QETablePtr& old, const QETablePtr& present);

    // Fails if a linked column is missing from its table, or has another type there. A run without this link
    // would combine each record of one table with all of the other.
    ErrorNumber checkColumns() const;
    // Returns the first linked column that has changed from a date to a date-time, or back, while the column
    // at the other end hasn't. Returns null if there is none.
    const QEColumn* findLostMatch() const;

private:
    std::vector<QELink> links_;
};

}  // namespace varnock
