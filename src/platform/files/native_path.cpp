#include "platform/files/native_path.h"

#include <unicode/ustring.h>

namespace varnock {

std::string nativePath(TextView path) {
    constexpr UChar32 replacement = 0xFFFD;
    std::string result(path.size() * 3, '\0');
    int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    u_strToUTF8WithSub(result.data(), static_cast<int32_t>(result.size()), &length, path.data(),
                       static_cast<int32_t>(path.size()), replacement, nullptr, &status);
    result.resize(U_SUCCESS(status) ? static_cast<std::size_t>(length) : 0);
    std::replace(result.begin(), result.end(), '\\', '/');
    return result;
}

CString textFromNative(std::string_view path) {
    constexpr UChar32 replacement = 0xFFFD;
    CString result;
    int32_t length = 0;
    UErrorCode status = U_ZERO_ERROR;
    // UTF-16 never takes more units than UTF-8 takes bytes.
    char16_t* text = result.writable(static_cast<LONG>(path.size()));
    u_strFromUTF8WithSub(text, static_cast<int32_t>(path.size()), &length, path.data(),
                         static_cast<int32_t>(path.size()), replacement, nullptr, &status);
    result.truncate(U_SUCCESS(status) ? length : 0);
    return result;
}

}  // namespace varnock
