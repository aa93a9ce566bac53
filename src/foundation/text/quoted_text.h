// Quoted values, as connection strings have them: name="a ""quoted"" value";next="2"
#pragma once

#include "platform/text/string.h"

namespace varnock {

// A token is the quote character, characters among which each quote character is doubled, and the quote
// character. What the operations find are parts of the text that they were given, as they stand there; those
// that find nothing answer false and leave nothing.
class CZQuotedText {
public:
    explicit constexpr CZQuotedText(char16_t quoteCharacter = u'"') noexcept : quote_(quoteCharacter) {}

    std::size_t countQuotes(TextView text) const noexcept;
    CString quote(TextView text) const;

    // The text must begin with a token; `end` is the position behind it.
    bool findTokenEnd(TextView text, std::size_t& end) const noexcept;
    bool takeToken(TextView text, TextView& token, TextView& rest) const noexcept;
    // The name before the first "=" and the token behind it, in its quotes; the rest starts behind a ";".
    bool parseAttribute(TextView text, TextView& name, TextView& value, TextView& rest) const noexcept;

private:
    char16_t quote_;
};

bool splitAtEquals(TextView text, TextView& name, TextView& rest) noexcept;

}  // namespace varnock
