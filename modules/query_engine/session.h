// The form in which reports store their tables, links and connections. It never contains secrets.
#pragma once

#include "database/engine/query_engine.h"

namespace varnock::engine {

std::vector<BYTE> writeSession(const QESession& session);
QESession readSession(std::span<const BYTE> bytes, QEEngine& engine);

}  // namespace varnock::engine
