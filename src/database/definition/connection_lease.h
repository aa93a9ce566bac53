// Keeps the connections of a report's database from counting as idle.
#pragma once

#include "database/engine/engine_connection.h"

namespace varnock {

class DBDatabaseDefinition;

class ConnectionUseLease {
public:
    explicit ConnectionUseLease(const DBDatabaseDefinition& definition);
    ~ConnectionUseLease();
    ConnectionUseLease(const ConnectionUseLease&) = delete;
    ConnectionUseLease& operator=(const ConnectionUseLease&) = delete;

private:
    void mark(bool acquire) const;

    std::vector<QEConnectionPtr> connections_;
};

}  // namespace varnock
