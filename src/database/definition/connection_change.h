// Finds out what a host changes in the connections of a report's tables.
#pragma once

#include "database/definition/table_ref.h"
#include "foundation/objects/observed_ptr.h"

namespace varnock {

class ConnectionChange {
public:
    // Must be created before the change. Notes which tables share a logon (`noteCompanions`), because a new
    // logon for one of them also applies to the others.
    explicit ConnectionChange(DBDatabaseDefinition& database);

    // A connection to which the change has given another location or logon.
    struct Move {
        Move(const QETableRef& table, const QEObjectRef& from);

        const QETableRef& table;  // the first of the tables that share the connection
        QEObjectRef from, to;
        bool hasSameReader;  // the current records were read with the new logon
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
