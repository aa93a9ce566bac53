// Values in quotes, as they stand in connection texts: name="value";name="value". A quote inside a value is
// written twice.
#pragma once

#include <optional>

#include "platform/text/string.h"

namespace varnock {

class CZQuotedText {
public:
    explicit CZQuotedText(char16_t quote = u'"') noexcept : quote_(quote) {}

    std::size_t countQuotes(TextView text) const noexcept;
    CString quote(TextView text) const;
    // The text that a token stands for.
    CString unquote(TextView token) const;

    // The position behind the quoted token that the text begins with.
    std::optional<std::size_t> findTokenEnd(TextView text) const noexcept;
    // The token as it stands, with its quotes. Both parts point into the text; false, and both empty, for
    // none.
    bool takeToken(TextView text, TextView& token, TextView& rest) const noexcept;
    // name="value" with the ";" that may follow; the value keeps its quotes.
    bool parseAttribute(TextView text, TextView& name, TextView& value, TextView& rest) const noexcept;

private:
    char16_t quote_;
};

// What stands before and behind the first "="; false, and both empty, without one.
bool splitAtEquals(TextView text, TextView& name, TextView& rest) noexcept;

}  // namespace varnock
