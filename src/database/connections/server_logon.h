// Logging on once for all reports, and the texts that describe the connection of a new table.
#pragma once

#include "database/connections/connection_ref.h"
#include "database/tables/source_description.h"

namespace varnock {

struct ServerLogon {
    CString driverName;
    CString serverType;
    LogOnInfo info;
    // A host's own connection string, which is passed on unchanged.
    CString connectionText;
};

// Logs on for all reports. Then updates `logon` with the values that the connection reports.
ErrorNumber logOnServer(ServerLogon& logon);
ErrorNumber logOnServerWithPrivateInfo(const CString& driverName, std::int64_t connectionHandle);
ErrorNumber logOffServer(const ServerLogon& logon);

// This and the next function return the connection string of a new table, and describe the table in `source`.
CString buildServerLogonString(const ServerLogon& logon, const CString& location, bool isStoredProcedure,
                               IUnknown* dataObject, QESourceDescription& source);
CString buildDataFileLogonString(const CString& path, const CString& location, QESourceDescription& source);
// Returns "name=value". Puts the value in quotes if it contains characters that could end it early.
CString connectionSetting(TextView name, TextView value);

}  // namespace varnock
