// Quoted values, as in connection texts: name="value";name="value". A quote inside a value is written twice.
#pragma once

#include <optional>

#include "platform/text/string.h"

namespace varnock {

class CZQuotedText {
public:
    explicit CZQuotedText(char16_t quote = u'"') noexcept : quote_(quote) {}

    std::size_t countQuotes(TextView text) const noexcept;
    CString quote(TextView text) const;
    // Returns the text inside a quoted token.
    CString unquote(TextView token) const;

    // Returns the position behind the quoted token at the beginning of the text.
    std::optional<std::size_t> findTokenEnd(TextView text) const noexcept;
    // Splits the text into the quoted token at its beginning, with its quotes, and the rest. Both parts point
    // into the text. False, and both empty, if there is no token.
    bool takeToken(TextView text, TextView& token, TextView& rest) const noexcept;
    // Splits off name="value" and the ";" that may follow. The value keeps its quotes.
    bool parseAttribute(TextView text, TextView& name, TextView& value, TextView& rest) const noexcept;

private:
    char16_t quote_;
};

// Splits the text at the first "=". False, and both parts empty, if there is none.
bool splitAtEquals(TextView text, TextView& name, TextView& rest) noexcept;

}  // namespace varnock
