// Opening the cubes of a report. The client that reads them stands above the databases, and announces itself.
#pragma once

#include "fields/report/olap_connection_text.h"
#include "fields/report/olap_cubes.h"
#include "model/olap/cube_client.h"
#include "platform/base/hook.h"

namespace varnock {

class RDReportDocument;

struct OlapLogon {
    // What the user enters in the logon sheet is put here.
    OlapConnectionSettings settings;
    // Whose logon serves for the cube, too; none for a cube by itself.
    const RDReportDocument* document = nullptr;
    // Where relative paths start.
    CString reportFolder;
    bool namesInBrackets = false;
    bool triesSilently = true;
    bool mayPrompt = true;
};

using OlapConnect = ErrorNumber(OlapLogon& logon, std::shared_ptr<const OlapConnection>& connection);
Hook<OlapConnect>& olapConnectHook();

// The setting "AlwaysAttemptOlapLogon": whether a cube is tried before the user is asked.
bool alwaysAttemptOlapLogon();

// Unless it is open. The cube keeps the connection.
ErrorNumber olapOpenConnection(RDOlapCubeInfo& cube, const RDReportDocument& document);
// Whether its user gets in with that password, without asking. The cube stays as it is.
ErrorNumber olapLogOn(const RDOlapCubeInfo& cube, const RDReportDocument& document, const CString& password);

}  // namespace varnock
