// A host changes the connection of one table, and means the report: the other tables of that database go
// along, in its subreports too. Those stay to which a host has logged on by themselves, and what goes with
// them.
#pragma once

#include "database/connections/connection_ref.h"

namespace varnock {

class ConnectionChange {
public:
    // Before the change.
    explicit ConnectionChange(DBDatabaseDefinition& database);

    // After it. Each connection that leads elsewhere now, or logs on otherwise.
    struct Move {
        QEObjectRef from, to;
        // Nobody else reads now. A password counts once there was another one.
        bool hasSameReader = false;
        bool hasSamePlace = false;
        // Other tables are still where this one was, by a logon of their own.
        bool leavesOthers = false;
        // By the location of one table after the other. Those that have one of their own stay.
        bool isByLocation = false;

        bool bringsOtherRecords() const noexcept { return !hasSameReader || !hasSamePlace; }
    };
    std::vector<Move> moves() const;
    // Those by which the last table has left a place, where hosts set the location of each.
    std::vector<Move> departures() const;

private:
    struct Former {
        QEObjectRef connection;  // a copy
        CString reader;
    };

    DBDatabaseDefinition& database_;
    // By the places of the tables.
    std::vector<Former> former_;
};

}  // namespace varnock
