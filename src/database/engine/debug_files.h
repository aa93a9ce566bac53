// For finding faults: three switches of the settings section "QueryEngine" leave XML files in the temporary
// folder. They are read once in a process. No failure here changes what a report does.
#pragma once

#include "database/engine/query_engine.h"

namespace varnock {

struct QEDebugSwitches {
    bool queryInfo;  // "WriteQueryInfoToXml"
    bool rowset;     // "WriteRowsetToXml"
    bool session;    // "WriteSessionToXml"
};
const QEDebugSwitches& queryEngineDebugSwitches();

// "qequeryinfo.xml": what is asked, without the values of parameters and conditions, which may be secret.
void writeQueryInfoXml(const QEQuery& query);
// "qerowset.xml". It reads all rows; the caller starts the rowset again.
void writeRowsetXml(const QEQuery& query, QERowset& rowset);
// "qesession.xml"
void writeSessionXml(const QESession& session);

}  // namespace varnock
