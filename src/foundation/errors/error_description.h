// Descriptions of errors for hosts.
#pragma once

#include "foundation/errors/error_chain.h"

namespace varnock {

// Returns the message of the chain. If none of its errors has a message, describes the kind of failure and
// adds the errors' details, or their numbers if there are no details. Never empty.
CString describeError(const CZErrorInfo& error);

}  // namespace varnock
