// The report of a list that a user has laid out, and the names that readers see above its columns.
#pragma once

#include "reports/trial.h"

namespace varnock::reports {

host::Report listOf(const Trial& trial);
// Whether a reader of the page can tell which heading belongs to which value.
bool isReadable(const std::vector<Mark>& marks);
// Returns the heading that a reader of the page sees above each column.
std::map<std::string, std::string> namesOnPaper(const std::vector<Mark>& marks);

}  // namespace varnock::reports
