// Logging on to an ODBC data source.
#pragma once

#include "query_engine/connections/settings.h"
#include "query_engine/drivers/odbc_calls.h"

namespace varnock::engine {

// Logs on and returns the connection. A report's file can only name registered drivers and data sources.
OdbcHandle logOnThroughOdbc(const OdbcHandle& environment, const Settings& settings);

}  // namespace varnock::engine
