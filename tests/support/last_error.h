// Texts of the thread's last error, for failure messages of tests.
#pragma once

#include "foundation/errors/error_chain.h"
#include "platform/text/code_page.h"
#include "support/text.h"

namespace varnock {

// Returns the message that a host would get.
inline std::string lastErrorText() {
    CString text;
    getErrorMessageText(getCurrentError(), text).ignore();
    return toUtf8(text);
}

// Returns the numbers and details of the error and its causes, then the message.
inline std::string lastErrorChain() {
    std::string chain;
    for (const CZErrorInfo* error = getCurrentError().get(); error; error = error->cause().get())
        chain += std::to_string(error->code().value()) + " " + narrow(error->detail()) + " < ";
    return chain + lastErrorText();
}

}  // namespace varnock
