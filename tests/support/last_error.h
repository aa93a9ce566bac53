// What the engine says of the last error.
#pragma once

#include "foundation/errors/error_chain.h"
#include "platform/text/code_page.h"
#include "support/text.h"

namespace varnock {

// The reason that a host is given.
inline std::string lastErrorText() {
    CString text;
    getErrorMessageText(getCurrentError(), text).ignore();
    return toUtf8(text);
}

// The numbers and details of the error and its causes, and then the text.
inline std::string lastErrorChain() {
    std::string chain;
    for (const CZErrorInfo* error = getCurrentError().get(); error; error = error->cause().get())
        chain += std::to_string(error->code().value()) + " " + narrow(error->detail()) + " < ";
    return chain + lastErrorText();
}

}  // namespace varnock
