// Writes XML files to the temporary folder for debugging if settings in the section "QueryEngine" ask for
// them. The settings are read once per process. If writing fails, the report isn't affected.
#pragma once

#include "database/engine/query_engine.h"

namespace varnock {

struct QEDebugSwitches {
    bool queryInfo;  // the setting "WriteQueryInfoToXml"
    bool rowset;     // the setting "WriteRowsetToXml"
    bool session;    // the setting "WriteSessionToXml"
};
const QEDebugSwitches& queryEngineDebugSwitches();

// Writes the query to "qequeryinfo.xml", but not the values of parameters and conditions, which may be
// secret.
void writeQueryInfoXml(const QEQuery& query);
// Reads all rows and writes them to "qerowset.xml". The caller must then move the rowset back to its start.
void writeRowsetXml(const QEQuery& query, QERowset& rowset);
// Writes the tables and links to "qesession.xml".
void writeSessionXml(const QESession& session);

}  // namespace varnock
