// What a host reads of a failure.
#pragma once

#include "foundation/errors/error_chain.h"

namespace varnock {

// The message of the chain. Most numbers only name the step that failed and have none: for a chain of such
// alone, the kind of failure in words, with the details or, where there are none, the numbers. Never empty.
CString describeError(const CZErrorInfo& error);

}  // namespace varnock
