// How a host learns that a call has failed.
#pragma once

#include <stdexcept>

#include "platform/base/results.h"

namespace varnock {

namespace host {

// A call that failed, with what the library said about it.
class Error : public std::runtime_error {
public:
    explicit Error(HRESULT failure);
    Error(HRESULT failure, const char* text);
    ~Error() override;

    HRESULT result;
};

}  // namespace host

// For the answer of every slot that a host calls: throws what a handler of events has thrown meanwhile, or
// host::Error for a failure.
void throwIfFailed(HRESULT result);

}  // namespace varnock
