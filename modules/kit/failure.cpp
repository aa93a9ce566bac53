#include "kit/failure.h"

#include <system_error>

#include "platform/text/code_page.h"

namespace varnock::kit {

void requireFile(int systemError, TextView path) {
    if (systemError == 0) return;
    const CString reason = fromUtf8(std::generic_category().message(systemError));
    throw Failure{exportMessage, u"The file \"" + CString(path) + u"\" can't be written: " + reason + u"."};
}

CString& startError() {
    thread_local CString text;
    return text;
}

}  // namespace varnock::kit
