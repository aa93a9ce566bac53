// Descriptions of errors for hosts.
#pragma once

#include "foundation/errors/error_chain.h"

namespace varnock {

// Returns the message of the chain. If none of its errors has a message, describes the kind of failure,
// followed by the errors' details or, without any, by their numbers. Never empty.
CString describeError(const CZErrorInfo& error);

}  // namespace varnock
