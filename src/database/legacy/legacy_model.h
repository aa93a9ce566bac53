// What older descriptions and query files have in common: connections, types of fields, and kinds of joins.
#pragma once

#include <optional>

#include "database/connections/connection_ref.h"
#include "database/engine/engine_tables.h"

namespace varnock {

// The logon data of an older driver. For some drivers, this is a connection string.
struct LegacyLogonBlock {
    std::vector<BYTE> bytes;
    bool tellsConnectionsApart = false;
};

// A connection as older files describe it. It has no separate password.
struct LegacyConnection {
    CString getDriverWord() const;
    // Whether both are the same connection. Ignores letter case and outer spaces.
    bool matches(const LegacyConnection& other) const;
    // Gives a new connection its driver and properties.
    void setUp(QEObjectRef& connection) const;

    CString driverFile;
    CString serverType;
    CString serverName;
    CString databaseName;
    CString userId;
    std::optional<LegacyLogonBlock> block;
};

// Returns the index of the connection in the list.
std::size_t findOrAddLegacyConnection(std::vector<LegacyConnection>& connections, LegacyConnection wanted);
// Marks a connection's current values as read from a file, because such values are trusted less.
void markPropertiesAsFromFile(const QEObjectRef& connection);

// Makes a field from the type code of an older file. `length` counts characters. Unknown types become
// strings.
QEField legacyField(const CString& name, WORD type, WORD length);
void legacyJoinToLinkOperator(WORD joinCode, QELink& link);
// Splits a location such as "database.owner.table" into at least one part. Parts in quotes may contain
// points, and a point at the very end belongs to the last part.
std::vector<CString> partsOfLocation(TextView location);
bool startsWithAnyOf(TextView text, std::initializer_list<TextView> starts);

}  // namespace varnock
