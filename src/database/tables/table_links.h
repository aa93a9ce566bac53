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
    // As hosts number them (engine/code_maps.h).
    LONG getLinkJoinType() const noexcept;
    bool joinsSameTables(const QELink& link) const noexcept;
};

class TableLinks {
public:
    TableLinks() = default;
    explicit TableLinks(std::vector<QELink> links) : links_(std::move(links)) {}

    const std::vector<QELink>& all() const noexcept { return links_; }
    // Those between the same two tables together.
    std::vector<QELinkList> groups() const;
    // The table's columns, as often as links use them.
    std::vector<QEColumn> columnsOf(const QETablePtr& table) const;
    // The tables that it is linked to, each once.
    std::vector<QETablePtr> neighboursOf(const QETablePtr& table) const;
    // Whether any link is a look-up.
    bool hasSpecialJoins() const noexcept;

    // A table can't be linked to itself.
    ErrorNumber add(QELink link);
    void removeTable(const QETablePtr& table) { removeBetween(table, table); }
    void removeBetween(const QETablePtr& a, const QETablePtr& b);
    // A link between days keeps the type of a column that has times now until the other one has them, too, so
    // that `checkColumns` fails meanwhile. The same goes for times that a column loses.
    void replaceColumn(const QEColumn& old, const QEColumn& present);
    // Columns that the new table lacks stay in their links, too.
    void replaceTable(const QETablePtr& old, const QETablePtr& present);

    // Fails for a link whose column has gone from its table, or has another type there. Without the link,
    // each record of one table would come with all of the other.
    ErrorNumber checkColumns() const;
    // Once the tables have changed in the database: the first column whose type `replaceColumn` would keep.
    const QEColumn* findLostMatch() const;

private:
    std::vector<QELink> links_;
};

}  // namespace varnock
