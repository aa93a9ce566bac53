// Links to database servers through the system's ODBC driver manager.
#pragma once

#include "query_engine/connections/settings.h"
#include "query_engine/drivers/driver.h"

namespace varnock::engine {

LinkPtr openOdbcLink(const Settings& settings);

}  // namespace varnock::engine
