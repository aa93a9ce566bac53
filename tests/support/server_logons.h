// The logons with which reports use the servers of sql_databases.h.
#pragma once

#include "database/connections/server_logon.h"
#include "platform/text/code_page.h"
#include "support/sql_databases.h"

namespace varnock {

inline ServerLogon postgresLogon(const char* password = PostgresCluster::password) {
    sharedPostgresCluster();
    return {u"qvdb_odbc.dll",
            {},
            {fromUtf8(PostgresCluster::dataSource), fromUtf8(PostgresCluster::database),
             fromUtf8(PostgresCluster::user), fromUtf8(password)},
            {}};
}

inline ServerLogon mariaDbLogon(const char* name = MariaDbServer::database) {
    return {u"qvdb_odbc.dll",
            {},
            {u"localhost", fromUtf8(name), fromUtf8(MariaDbServer::user), fromUtf8(MariaDbServer::password)},
            u"Driver={MariaDB Unicode};Socket=" + fromUtf8(sharedMariaDbServer().socket())};
}

}  // namespace varnock
