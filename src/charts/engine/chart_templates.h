// The graph files that give new charts their look.
#pragma once

#include <string>

#include "platform/text/string.h"

namespace varnock {

// The file of "DefaultChart", "DefaultPieChart", "BlackAndWhiteBarChart" and their like, whatever the case of
// the name; empty for a name that there isn't.
std::string chartTemplate(TextView name);

}  // namespace varnock
