// Logging on once for all reports, and the texts that describe the connection of a new table.
#pragma once

#include "database/connections/connection_ref.h"
#include "database/tables/source_description.h"

namespace varnock {

struct ServerLogon {
    CString driverName;
    CString serverType;
    LogOnInfo info;
    // A host's own connection string, which is passed on as it is.
    CString connectionText;
};

// Afterwards `logon` holds the values that the connection reports.
ErrorNumber logOnServer(ServerLogon& logon);
ErrorNumber logOnServerWithPrivateInfo(const CString& driverName, std::int64_t connectionHandle);
ErrorNumber logOffServer(const ServerLogon& logon);

// This and the next function answer the connection text, and describe the table in `source`.
CString buildServerLogonString(const ServerLogon& logon, const CString& location, bool isStoredProcedure,
                               IUnknown* dataObject, QESourceDescription& source);
CString buildDataFileLogonString(const CString& path, const CString& location, QESourceDescription& source);
// "name=value"; a value that would otherwise end early stands in quotes.
CString connectionSetting(TextView name, TextView value);

}  // namespace varnock
