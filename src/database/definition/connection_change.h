// Finds out what a host changes in the connections of a report's tables.
#pragma once

#include "database/definition/table_ref.h"
#include "foundation/objects/observed_ptr.h"

namespace varnock {

class ConnectionChange {
public:
    // Must be created before the change. Calls `noteCompanions`, because a logon also applies to companions.
    explicit ConnectionChange(DBDatabaseDefinition& database);

    // A connection that leads to another place after the change, or has another logon.
    struct Move {
        Move(const QETableRef& table, const QEObjectRef& from);

        const QETableRef& table;  // the first of the tables that share the connection
        QEObjectRef from, to;
        bool hasSameReader;  // the new logon is that of the current records
        bool hasSamePlace;

        bool bringsOtherRecords() const noexcept { return !hasSameReader || !hasSamePlace; }
    };
    using Moves = std::vector<Move>;
    Moves moves() const;

private:
    struct Former {
        ObservedPtr<QETableRef> table;  // Null once the host has deleted it.
        QEObjectRef connection;         // a copy from before the change
    };

    std::vector<Former> former_;
};

}  // namespace varnock
