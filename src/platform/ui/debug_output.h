// Lines for whoever watches the process: the standard error output, unless a test or host takes them.
#pragma once

#include <functional>

#include "platform/text/string.h"

namespace varnock {

void writeDebugOutput(TextView text);
// Answers the former sink; none brings the standard error output back.
std::function<void(TextView)> setDebugOutput(std::function<void(TextView)> sink);

}  // namespace varnock
