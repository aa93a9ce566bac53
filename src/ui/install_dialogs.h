// The floors below ask their user through hooks, which this fills.
#pragma once

namespace varnock {

// For the rest of the process. Whether there is a view is decided at each question.
void installDialogs();

}  // namespace varnock
