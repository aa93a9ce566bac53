#include "platform/files/native_path.h"

#include <algorithm>
#include <filesystem>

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

std::string behindLinks(const std::string& path) {
    std::error_code error;
    const std::filesystem::path real = std::filesystem::canonical(path, error);
    return error ? path : real.string();
}

}  // namespace varnock
