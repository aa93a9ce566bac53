// The data sources and drivers that are registered on this machine, in odbc.ini and odbcinst.ini.
#pragma once

#include "query_engine/connections/settings.h"

namespace varnock::engine {

// Of a data source; empty where it says nothing.
CString odbcSourceEntry(TextView source, TextView entry);

struct OdbcDriverEntry {
    bool hasInFileName(TextView part) const { return file.findNoCase(part) >= 0; }
    bool isSqlite() const { return hasInFileName(u"sqlite"); }

    CString name;
    // For a name that isn't registered, that name, since it may be a file's.
    CString file;
    bool isRegistered = false;
};
// That which the connection names, or its data source.
OdbcDriverEntry findOdbcDriver(const Settings& settings);

}  // namespace varnock::engine
