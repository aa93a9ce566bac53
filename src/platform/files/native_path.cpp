#include "platform/files/native_path.h"

#include <algorithm>

#include "platform/text/code_page.h"

namespace varnock {

std::string nativePath(TextView path) {
    std::string result = toUtf8(path);
    std::replace(result.begin(), result.end(), '\\', '/');
    return result;
}

CString textFromNative(std::string_view path) {
    return fromUtf8(path);
}

}  // namespace varnock
