#include "platform/text/numbered_name.h"

#include <charconv>

namespace varnock {

CString numberedName(TextView prefix, DWORD number, TextView suffix) {
    char digits[10];
    const char* end = std::to_chars(std::begin(digits), std::end(digits), number).ptr;
    CString name(prefix);
    for (const char* digit = digits; digit != end; ++digit) name += static_cast<char16_t>(*digit);
    return name += suffix;
}

}  // namespace varnock
