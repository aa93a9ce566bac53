// Paths put together from their parts. Both "/" and "\" separate; what is added here is "/".
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Up to the last separator and with it; empty for a name alone.
TextView folderPart(TextView path);
void appendPathComponent(CString& path, TextView name);
// Missing parts are left out; the extension may have its point or not.
CString makePath(TextView folder, TextView name, TextView extension = {});
// What a relative name stands for in a folder; false when there is no such folder.
bool getFullPathIn(TextView folder, TextView name, CString& path);

}  // namespace varnock
