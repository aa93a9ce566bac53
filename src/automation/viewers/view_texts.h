// Parses the texts by which viewer controls identify the views of a report.
#pragma once

#include "format/records/page_request.h"

namespace varnock {

// Parses the path of a group, such as "1-3-2", which has its number on each level. Parts that aren't numbers
// become 0.
std::vector<LONG> parseBranch(TextView branch);
// Parses the description of a view. `subreportContext` is empty for the main report. For a subreport, it is
// "ignored:name:group:page:x-y", with the place where the subreport was opened; the path of the group there
// may be left out. Refuses texts with fewer parts with E_INVALIDARG.
PageRequestContext parseView(TextView branch, TextView subreportContext, TextView selection = {});

}  // namespace varnock
