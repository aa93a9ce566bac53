// For files that can't be replaced because their folder is not writable.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Writes the bytes of one file over those of another, which stays the same file. When it fails, the other has
// its old bytes again; only the end of the process in the midst of it leaves it half written.
bool overwriteFile(TextView from, TextView to);

}  // namespace varnock
