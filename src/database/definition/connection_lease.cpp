#include "database/definition/connection_lease.h"

#include "database/definition/database_definition.h"
#include "database/engine/session_cache.h"

namespace varnock {

ConnectionUseLease::ConnectionUseLease(const DBDatabaseDefinition& definition) {
    for (const QEObjectRef& connection : definition.collectConnections())
        connections_.push_back(connection.connection());
    mark(true);
}

ConnectionUseLease::~ConnectionUseLease() {
    mark(false);
}

void ConnectionUseLease::mark(bool acquire) const {
    DBSessionCache* const cache = currentSessionCache();
    if (!cache) return;
    for (const QEConnectionPtr& connection : connections_) cache->markUse(*connection, acquire);
}

}  // namespace varnock
