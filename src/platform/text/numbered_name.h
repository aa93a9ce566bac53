// Names that differ only in a number.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// The prefix, the number in decimal and the suffix.
CString numberedName(TextView prefix, DWORD number, TextView suffix = {});

}  // namespace varnock
