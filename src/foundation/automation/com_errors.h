// Errors on their way to a host, and from outside components into the engine.
#pragma once

#include "foundation/errors/error_chain.h"
#include "platform/com/error_info.h"

namespace varnock {

// Leaves error information for the thread's caller and answers the failure that stands for the number.
HRESULT raiseAutomationError(const IID& interfaceId, ErrorNumber number, TextView description);
// `memoryFull` and `notImplemented` have results of their own. Any other error comes with the number and
// message of the innermost cause that has a message.
HRESULT setComErrorFromEngineError(const IID& interfaceId, ErrorNumber error);
// Like `setComErrorFromEngineError`, but with the innermost cause, whether it has a message or not.
HRESULT setComErrorFromRootCause(const IID& interfaceId, ErrorNumber error);
// The message of that id, without inserts.
HRESULT setComErrorFromMessage(const IID& interfaceId, ErrorNumber message);

// 0 for success.
ErrorNumber engineErrorFromHResult(HRESULT result);
// Like `engineErrorFromHResult`; the error is recorded with what the failed component said about it.
ErrorNumber engineErrorFromComError(HRESULT result);

// E_OUTOFMEMORY when the text can't be copied; `out` is unwritten then.
HRESULT returnBstr(BSTR* out, TextView text) noexcept;
// Every plain failure passes here on its way to a host, so one place sees them all.
inline HRESULT returnHResult(HRESULT result) noexcept {
    return result;
}

}  // namespace varnock
