// Makes failure messages of tests show the library's texts, error numbers, points and sizes.
#pragma once

#include <gtest/gtest.h>

#include <ostream>
#include <string>

#include "foundation/errors/error_chain.h"
#include "platform/text/string.h"

namespace varnock {

inline std::string narrow(TextView text) {
    std::string result;
    for (const char16_t unit : text) {
        if (unit < 0x80) {
            result += static_cast<char>(unit);
        } else {
            char escape[8];
            std::snprintf(escape, sizeof escape, "\\u%04X", static_cast<unsigned>(unit));
            result += escape;
        }
    }
    return result;
}

inline void PrintTo(const CString& text, std::ostream* out) {
    *out << '"' << narrow(text) << '"';
}
inline void PrintTo(const POINT& point, std::ostream* out) {
    *out << '{' << point.x << ", " << point.y << '}';
}
inline void PrintTo(const SIZE& size, std::ostream* out) {
    *out << size.cx << " x " << size.cy;
}
inline void PrintTo(const RECT& rect, std::ostream* out) {
    *out << '{' << rect.left << ", " << rect.top << ", " << rect.right << ", " << rect.bottom << '}';
}
// Adds the messages of the error and its causes, if it is the thread's last error.
inline void PrintTo(const ErrorNumber& error, std::ostream* out) {
    *out << error.value();
    const CZErrorInfoPtr last = error ? getCurrentError() : nullptr;
    if (!last || !last->hasCode(error)) return;
    for (const CZErrorInfo* record = last.get(); record; record = record->cause().get())
        *out << "\n    " << record->code().value() << ' ' << narrow(record->formatMessage());
}

}  // namespace varnock

// Shows the text of a literal that is compared with a CString. By default, only its address is shown.
template <>
struct testing::internal::FormatForComparison<const char16_t*, varnock::CString> {
    static std::string Format(const char16_t* text) { return PrintToString(varnock::CString(text)); }
};
