#include "platform/hosts/error.h"

#include <cstdio>

#include "platform/com/error_info.h"
#include "platform/text/code_page.h"

namespace varnock::host {

namespace {

std::string takeText(HRESULT failure) {
    Bstr text;
    if (const CountedPtr<IErrorInfo> error = getErrorInfo()) error->GetDescription(text.out());
    if (!text.view().empty()) return toUtf8(text.view());
    switch (failure) {
        case E_NOTIMPL:
            return "The library doesn't support this.";
        case E_INVALIDARG:
            return "An argument is not valid here.";
        case E_OUTOFMEMORY:
            return "Memory full.";
        case DISP_E_TYPEMISMATCH:
            return "An argument has the wrong type.";
        case DISP_E_OVERFLOW:
            return "A number is too large.";
        case DISP_E_BADINDEX:
            return "There is no such item.";
        case E_ACCESSDENIED:
            return "Not possible in the report's present state.";
        case E_POINTER:
            return "The object, or another one that it needs, is missing.";
        case E_NOINTERFACE:
            return "The object is of another class.";
        default:
            char number[32];
            std::snprintf(number, sizeof number, "Failure 0x%08X.", static_cast<unsigned>(failure));
            return number;
    }
}

}  // namespace

Error::Error(HRESULT failure) : runtime_error(takeText(failure)), result(failure) {}
Error::Error(HRESULT failure, const char* text) : runtime_error(text), result(failure) {}
Error::~Error() = default;

}  // namespace varnock::host
