// Addresses of the links on pages.
#pragma once

#include <string>

#include "platform/text/string.h"

namespace varnock {

// Web and mail addresses and relative ones: whatever a report's data holds, none of them runs anything.
bool isSafeLink(TextView address);

// In the characters that addresses may have: all others as "%" and two digits for each byte.
std::string plainAddress(TextView address);

}  // namespace varnock
