// Error information that a failed call leaves for its caller, one object per thread.
#pragma once

#include "platform/com/dispatch.h"

namespace varnock {

struct ErrorInfoFields {
    GUID interfaceId;
    CString source;
    CString description;
    CString helpFile;
    DWORD helpContext = 0;
};

// None if memory is exhausted.
CountedPtr<IErrorInfo> createErrorInfoObject(ErrorInfoFields fields) noexcept;
// Replaces the thread's error information. Null removes it.
void setErrorInfo(IErrorInfo* info) noexcept;
// Returns the thread's error information and removes it.
CountedPtr<IErrorInfo> getErrorInfo() noexcept;

}  // namespace varnock
