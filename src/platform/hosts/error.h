// The exception that tells a host that a call has failed.
#pragma once

#include <stdexcept>

#include "platform/base/results.h"

namespace varnock {

namespace host {

// A failed call, with the library's message.
class Error : public std::runtime_error {
public:
    explicit Error(HRESULT failure);
    Error(HRESULT failure, const char* text);
    ~Error() override;

    HRESULT result;
};

}  // namespace host

// Checks the result of a call to the library. Rethrows an exception that an event handler threw during the
// call; otherwise throws host::Error if the call failed.
void throwIfFailed(HRESULT result);

}  // namespace varnock
