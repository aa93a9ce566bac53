// What older descriptions and query files have in common: connections, types of fields, and kinds of joins.
#pragma once

#include <optional>

#include "database/connections/connection_ref.h"
#include "database/engine/engine_tables.h"

namespace varnock {

// What an older driver kept of a logon; for some drivers it is a connection text.
struct LegacyLogonBlock {
    std::vector<BYTE> bytes;
    bool tellsConnectionsApart = false;
};

// It never has a password of its own.
struct LegacyConnection {
    CString getDriverWord() const;
    // Letter case and outer blanks don't count.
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

// Answers its place in the list.
std::size_t findOrAddLegacyConnection(std::vector<LegacyConnection>& connections, LegacyConnection wanted);
// Marks a connection's present values as read from a file, and so trusted less.
void markPropertiesAsFromFile(const QEObjectRef& connection);

// `length` counts characters. A type that this system doesn't have makes a string.
QEField legacyField(const CString& name, WORD type, WORD length);
void legacyJoinToLinkOperator(WORD joinCode, QELink& link);
// Of "database.owner.table". Each part may stand in quotes, and then hold points; a point at the very end
// counts as a letter. Never empty.
std::vector<CString> partsOfLocation(TextView location);
bool startsWithAnyOf(TextView text, std::initializer_list<TextView> starts);

}  // namespace varnock
