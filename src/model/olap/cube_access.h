// Opens the cubes of a report, with a function that `cubes/` registers in `olapConnectHook`.
#pragma once

#include "fields/report/olap_connection_text.h"
#include "fields/report/olap_cubes.h"
#include "model/olap/cube_client.h"
#include "platform/base/hook.h"

namespace varnock {

class RDReportDocument;

struct OlapLogon {
    // Updated with what the user enters in the logon sheet.
    OlapConnectionSettings settings;
    // The report whose database logons also apply to the cube, or null.
    const RDReportDocument* document = nullptr;
    // The folder to which relative paths refer.
    CString reportFolder;
    bool namesInBrackets = false;
    bool triesSilently = true;
    bool mayPrompt = true;
};

using OlapConnect = ErrorNumber(OlapLogon& logon, std::shared_ptr<const OlapConnection>& connection);
Hook<OlapConnect>& olapConnectHook();

// Whether a logon to a cube is tried before the user is asked. This is the setting "AlwaysAttemptOlapLogon".
bool alwaysAttemptOlapLogon();

// Opens the cube unless it is already open. The cube keeps the connection.
ErrorNumber olapOpenConnection(RDOlapCubeInfo& cube, const RDReportDocument& document);
// Checks whether the cube accepts the password for its user, without asking anybody. Doesn't change the cube.
// Succeeds without a check if the cube is open.
ErrorNumber olapLogOn(const RDOlapCubeInfo& cube, const RDReportDocument& document, const CString& password);

}  // namespace varnock
