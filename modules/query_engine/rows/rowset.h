// The rows of a query, in the form in which the report reads them.
#pragma once

#include "database/engine/query_engine.h"

namespace varnock::engine {

std::unique_ptr<QERowset> openRows(const QEQuery& query, bool inBackground);

}  // namespace varnock::engine
