// Test output of the system's texts and error numbers.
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
// With the messages of the failure and its causes, as far as the thread still knows them.
inline void PrintTo(const ErrorNumber& error, std::ostream* out) {
    *out << error.value();
    const CZErrorInfoPtr last = error ? getCurrentError() : nullptr;
    if (!last || !last->hasCode(error)) return;
    for (const CZErrorInfo* record = last.get(); record; record = record->cause().get())
        *out << "\n    " << record->code().value() << ' ' << narrow(record->formatMessage());
}

}  // namespace varnock

// Without it, a literal beside a text is shown by its address.
template <>
struct testing::internal::FormatForComparison<const char16_t*, varnock::CString> {
    static std::string Format(const char16_t* text) { return PrintToString(varnock::CString(text)); }
};
