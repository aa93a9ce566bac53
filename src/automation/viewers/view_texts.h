// Viewer controls name the views of a report in texts.
#pragma once

#include "format/records/page_request.h"

namespace varnock {

// "1-3-2": the child's number on each level. What is no number counts as 0.
std::vector<LONG> parseBranch(TextView branch);
// The subreport context is empty, or "any:name:page:x-y" with perhaps a branch in front of the page. Refuses
// with E_INVALIDARG.
PageRequestContext parseView(TextView branch, TextView subreportContext, TextView selection = {});

}  // namespace varnock
