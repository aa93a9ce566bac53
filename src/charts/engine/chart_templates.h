// The templates for new charts, as graph files.
#pragma once

#include <string>

#include "platform/text/string.h"

namespace varnock {

// Returns the template of this name, ignoring case, such as "DefaultChart", "DefaultPieChart" or
// "BlackAndWhiteBarChart". Returns nothing if there is no such template.
std::string chartTemplate(TextView name);

}  // namespace varnock
