#include "foundation/automation/com_errors.h"

#include "foundation/errors/error_description.h"
#include "foundation/text/message_texts.h"

namespace varnock {

namespace {

constexpr LONG applicationNameText = 57344;
// The error number for failures of outside components, and two for the result codes 0x800403F3 and
// 0x800403F0.
constexpr ErrorNumber repositoryFailed{31937};
constexpr ErrorNumber repositoryFailed403F3{31938};
constexpr ErrorNumber repositoryFailed403F0{31939};

HRESULT engineFailure(ErrorNumber number) {
    return makeResult(0x80040000 | static_cast<DWORD>(number.value() + 0x200));
}

// Removes a heading such as "Error in File %1s:" from a message, because there is no file name to insert.
TextView withoutFileHeading(TextView pattern) {
    constexpr TextView headingEnd = u"%1s:\n";
    const std::size_t at = pattern.find(headingEnd);
    return at == TextView::npos ? pattern : pattern.substr(at + headingEnd.size());
}

}  // namespace

HRESULT raiseAutomationError(const IID& interfaceId, ErrorNumber number, TextView description) {
    CountedPtr<IErrorInfo> info;
    const ErrorNumber failure = guarded([&] {
        ErrorInfoFields fields;
        fields.interfaceId = interfaceId;
        fields.description = description;
        loadMessageText(applicationNameText, fields.source);
        info = createErrorInfoObject(std::move(fields));
    });
    if (failure || !info) return E_OUTOFMEMORY;
    setErrorInfo(info.get());
    return engineFailure(number);
}

HRESULT setComErrorFromEngineError(const IID& interfaceId, ErrorNumber error) {
    if (error == errors::memoryFull) return E_OUTOFMEMORY;
    if (error == errors::notImplemented) return E_NOTIMPL;
    CString message;
    const CZErrorInfoPtr chain = ensureCurrentError(error);
    const ErrorNumber number = getErrorMessageText(chain, message);
    if (chain && message.empty()) message = describeError(*chain);
    return raiseAutomationError(interfaceId, number, message);
}

HRESULT setComErrorFromRootCause(const IID& interfaceId, ErrorNumber error) {
    if (error == errors::memoryFull) return E_OUTOFMEMORY;
    if (error == errors::notImplemented) return E_NOTIMPL;
    const CZErrorInfoPtr chain = ensureCurrentError(error);
    if (!chain) return setComErrorFromMessage(interfaceId, error);
    const CString message = chain->getMessage();
    return raiseAutomationError(interfaceId, chain->rootCode(),
                                message.empty() ? describeError(*chain) : message);
}

HRESULT setComErrorFromMessage(const IID& interfaceId, ErrorNumber message) {
    CString text;
    loadMessageText(message.value(), text);
    const CString pattern(withoutFileHeading(text));
    formatMessageArgs(text, pattern, {});
    return raiseAutomationError(interfaceId, message.value() & 0xFFFF, text);
}

ErrorNumber engineErrorFromHResult(HRESULT result) {
    if (succeeded(result)) return errors::none;
    switch (static_cast<DWORD>(result)) {
        case 0x800403F0:
            return repositoryFailed403F0;
        case 0x800403F3:
            return repositoryFailed403F3;
        case static_cast<DWORD>(E_NOTIMPL):
            return errors::notImplemented;
        case static_cast<DWORD>(E_UNEXPECTED):
            return errors::notSupported;
        case static_cast<DWORD>(E_OUTOFMEMORY):
            return errors::memoryFull;
        default:
            return repositoryFailed;
    }
}

ErrorNumber engineErrorFromComError(HRESULT result) {
    const ErrorNumber number = engineErrorFromHResult(result);
    if (!number) return errors::none;
    CString detail;
    if (const CountedPtr<IErrorInfo> info = getErrorInfo()) {
        Bstr description;
        Bstr source;
        info->GetDescription(description.out());
        info->GetSource(source.out());
        detail = description.string();
        if (!detail.empty() && !source.view().empty()) detail += u" (" + source.string() + u")";
    }
    return setError(number, errors::none, detail);
}

HRESULT returnBstr(BSTR* out, TextView text) noexcept {
    if (!out) return E_POINTER;
    const BSTR copy = allocateBstr(text);
    if (!copy) return returnHResult(E_OUTOFMEMORY);
    *out = copy;
    return S_OK;
}

}  // namespace varnock
