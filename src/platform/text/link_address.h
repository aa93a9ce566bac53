// Addresses of the links on pages.
#pragma once

#include <string>

#include "platform/text/string.h"

namespace varnock {

// Whether the address is a web, mail or relative address. These can't run anything, whatever a report's data
// contains.
bool isSafeLink(TextView address);

// Whether the address names a host, and so may lead to another site. "https://example.com/a" and
// "//example.com/a" do.
bool hasHost(TextView address);

// Returns the address with valid characters only. Each byte of any other character becomes "%" and two
// digits.
std::string plainAddress(TextView address);

}  // namespace varnock
