// Debug output: lines that go to standard error, unless a test or the host receives them.
#pragma once

#include <functional>

#include "platform/text/string.h"

namespace varnock {

void writeDebugOutput(TextView text);
// Sets the receiver of the output and returns the previous one. None restores standard error.
std::function<void(TextView)> setDebugOutput(std::function<void(TextView)> sink);

}  // namespace varnock
