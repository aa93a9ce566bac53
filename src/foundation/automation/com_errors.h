// Converts engine errors to results for hosts, and results of outside components to engine errors.
#pragma once

#include "foundation/errors/error_chain.h"
#include "platform/com/error_info.h"

namespace varnock {

// Sets the thread's error information for the caller, and returns the result code for the error number.
HRESULT raiseAutomationError(const IID& interfaceId, ErrorNumber number, TextView description);
// Reports an engine error to a host, with the number and message of the innermost cause that has a message.
// `memoryFull` and `notImplemented` become standard result codes instead.
HRESULT setComErrorFromEngineError(const IID& interfaceId, ErrorNumber error);
// Like `setComErrorFromEngineError`, but reports the innermost cause even if it has no message.
HRESULT setComErrorFromRootCause(const IID& interfaceId, ErrorNumber error);
// Reports the message with this id, without inserting any values.
HRESULT setComErrorFromMessage(const IID& interfaceId, ErrorNumber message);

// Converts a result code to an error number; 0 for success.
ErrorNumber engineErrorFromHResult(HRESULT result);
// Like `engineErrorFromHResult`, but also records the error with the failed component's description.
ErrorNumber engineErrorFromComError(HRESULT result);

// Copies the text to `out`. Returns E_OUTOFMEMORY if that fails, and leaves `out` unchanged.
HRESULT returnBstr(BSTR* out, TextView text) noexcept;
// Returns `result`. Failures without a description pass through this function on their way to a host, so that
// all can be observed in one place.
inline HRESULT returnHResult(HRESULT result) noexcept {
    return result;
}

}  // namespace varnock
