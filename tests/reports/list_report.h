// The list of a design as a report, and what people read in it.
#pragma once

#include "reports/trial.h"

namespace varnock::reports {

host::Report listOf(const Trial& trial);
// Whether anybody can tell what stands above what.
bool isReadable(const std::vector<Mark>& marks);
// By column.
std::map<std::string, std::string> namesOnPaper(const std::vector<Mark>& marks);

}  // namespace varnock::reports
