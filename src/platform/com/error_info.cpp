/*
 * Stores the error information of a failed call in an object and keeps at most one such object per
 * thread. The code that fails creates and sets it, and the caller takes it out with getErrorInfo,
 * so it can be read from the thread only once.
 */
#include "platform/com/error_info.h"

#include "platform/com/command_target.h"

namespace varnock {

namespace {

// An empty text is given as null with S_OK, so a null text means exhausted memory only if the
// source text isn't empty.
HRESULT giveText(const CString& text, BSTR* out) noexcept {
    *out = text.empty() ? nullptr : allocateBstr(text);
    return *out || text.empty() ? S_OK : E_OUTOFMEMORY;
}

class ErrorInfoObject : public Implements<CCmdTarget, IErrorInfo> {
public:
    explicit ErrorInfoObject(ErrorInfoFields fields) : fields_(std::move(fields)) {}

    HRESULT GetGUID(GUID* out) override {
        *out = fields_.interfaceId;
        return S_OK;
    }
    HRESULT GetSource(BSTR* out) override { return giveText(fields_.source, out); }
    HRESULT GetDescription(BSTR* out) override { return giveText(fields_.description, out); }
    HRESULT GetHelpFile(BSTR* out) override { return giveText(fields_.helpFile, out); }
    HRESULT GetHelpContext(DWORD* out) override {
        *out = fields_.helpContext;
        return S_OK;
    }

private:
    ErrorInfoFields fields_;
};

// Holds a reference, so the object outlives the call that set it.
thread_local CountedPtr<IErrorInfo> threadErrorInfo;

}  // namespace

CountedPtr<IErrorInfo> createErrorInfoObject(ErrorInfoFields fields) noexcept {
    try {
        return CountedPtr<IErrorInfo>(new ErrorInfoObject(std::move(fields)));
    } catch (const std::bad_alloc&) {
        return {};
    }
}

void setErrorInfo(IErrorInfo* info) noexcept {
    threadErrorInfo = CountedPtr<IErrorInfo>(info);
}

CountedPtr<IErrorInfo> getErrorInfo() noexcept {
    // Moving the pointer out leaves the thread without information and gives its reference to the
    // caller.
    return std::move(threadErrorInfo);
}

}  // namespace varnock
