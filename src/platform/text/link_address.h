// Addresses of the links on pages.
#pragma once

#include <string>

#include "platform/text/string.h"

namespace varnock {

// Web and mail addresses and relative ones: whatever a report's data holds, none of them runs anything.
bool isSafeLink(TextView address);

// Whether it names a host, and so may lead to another one.
bool hasHost(TextView address);

// In the characters that addresses may have: all others as "%" and two digits for each byte.
std::string plainAddress(TextView address);

}  // namespace varnock
