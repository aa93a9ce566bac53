// Logging on to an ODBC data source.
#pragma once

#include "query_engine/connections/settings.h"
#include "query_engine/drivers/odbc_calls.h"

namespace varnock::engine {

// Answers the connection. A report's file can name registered drivers and data sources only.
OdbcHandle logOnThroughOdbc(const OdbcHandle& environment, const Settings& settings);

}  // namespace varnock::engine
