// What a host changes in the connections of a report's tables.
#pragma once

#include "database/definition/table_ref.h"
#include "foundation/objects/observed_ptr.h"

namespace varnock {

class ConnectionChange {
public:
    // Before the change. Also notes who would go along.
    explicit ConnectionChange(DBDatabaseDefinition& database);

    // After it. Each connection that leads elsewhere now, or logs on otherwise.
    struct Move {
        Move(const QETableRef& table, const QEObjectRef& from);

        const QETableRef& table;  // or the first of several
        QEObjectRef from, to;
        bool hasSameReader;  // as the records that are there
        bool hasSamePlace;

        bool bringsOtherRecords() const noexcept { return !hasSameReader || !hasSamePlace; }
    };
    using Moves = std::vector<Move>;
    Moves moves() const;

private:
    struct Former {
        ObservedPtr<QETableRef> table;  // The host may remove it during the change.
        QEObjectRef connection;         // a copy
    };

    std::vector<Former> former_;
};

}  // namespace varnock
