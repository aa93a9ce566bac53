// Descriptions of errors for hosts.
#pragma once

#include "foundation/errors/error_chain.h"

namespace varnock {

// Returns the message of the chain. Most error numbers only name the step that failed and have no message: if
// no error of the chain has one, describes the kind of failure, followed by the details or else the numbers.
// Never empty.
CString describeError(const CZErrorInfo& error);

}  // namespace varnock
