// The data sources and drivers that are registered on this machine, in odbc.ini and odbcinst.ini.
#pragma once

#include "query_engine/connections/settings.h"

namespace varnock::engine {

// Returns an entry of a data source, or an empty text if there is none.
CString odbcSourceEntry(TextView source, TextView entry);
// Returns all entries of a data source that only the driver manager finds, or nothing if its driver finds
// them too. Drivers don't find data sources in a user's own file if the process can't write to it, because
// the driver manager opens the file for appending when a driver asks for an entry.
std::vector<Setting> entriesHiddenFromDriver(TextView source);

struct OdbcDriverEntry {
    bool hasInFileName(TextView part) const { return file.findNoCase(part) >= 0; }
    bool isSqlite() const { return hasInFileName(u"sqlite"); }

    CString name;
    // The driver's file. If the name isn't registered, the name itself, because it may be the name of a file.
    CString file;
    bool isRegistered = false;
};
// Finds the driver that the connection or its data source names.
OdbcDriverEntry findOdbcDriver(const Settings& settings);

}  // namespace varnock::engine
