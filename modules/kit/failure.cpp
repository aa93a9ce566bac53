#include "kit/failure.h"

#include <system_error>

#include "platform/text/code_page.h"

namespace varnock::kit {

void requireFile(int systemError, TextView path) {
    if (systemError == 0) return;
    const CString reason = fromUtf8(std::generic_category().message(systemError));
    const CString file = path.empty() ? CString(u"A temporary file") : u"The file \"" + CString(path) + u"\"";
    throw Failure{exportMessage, file + u" can't be written: " + reason + u"."};
}

CString& startError() {
    thread_local CString text;
    return text;
}

}  // namespace varnock::kit
