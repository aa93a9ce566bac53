#include "foundation/text/quoted_text.h"

#include <algorithm>
#include <string>

namespace varnock {

std::size_t CZQuotedText::countQuotes(TextView text) const noexcept {
    return static_cast<std::size_t>(std::ranges::count(text, quote_));
}

CString CZQuotedText::quote(TextView text) const {
    CString result;
    char16_t* next = result.writable(static_cast<LONG>(text.size() + countQuotes(text) + 2));
    *next++ = quote_;
    for (const char16_t character : text) {
        if (character == quote_) *next++ = quote_;
        *next++ = character;
    }
    *next = quote_;
    return result;
}

CString CZQuotedText::unquote(TextView token) const {
    std::u16string result;
    for (std::size_t at = 1; at + 1 < token.size(); ++at) {
        result += token[at];
        if (token[at] == quote_) ++at;
    }
    return CString(result);
}

std::optional<std::size_t> CZQuotedText::findTokenEnd(TextView text) const noexcept {
    if (text.empty() || text[0] != quote_) return std::nullopt;
    for (std::size_t at = 1; at < text.size(); ++at) {
        if (text[at] != quote_) continue;
        if (at + 1 == text.size() || text[at + 1] != quote_) return at + 1;
        ++at;
    }
    return std::nullopt;
}

bool CZQuotedText::takeToken(TextView text, TextView& token, TextView& rest) const noexcept {
    const auto end = findTokenEnd(text);
    token = end ? text.substr(0, *end) : TextView();
    rest = end ? text.substr(*end) : TextView();
    return end.has_value();
}

bool CZQuotedText::parseAttribute(TextView text, TextView& name, TextView& value,
                                  TextView& rest) const noexcept {
    TextView behindEquals;
    if (!splitAtEquals(text, name, behindEquals) || !takeToken(behindEquals, value, rest)) {
        name = value = rest = {};
        return false;
    }
    if (rest.starts_with(u';')) rest.remove_prefix(1);
    return true;
}

bool splitAtEquals(TextView text, TextView& name, TextView& rest) noexcept {
    const std::size_t equals = text.find(u'=');
    const bool found = equals != TextView::npos;
    name = found ? text.substr(0, equals) : TextView();
    rest = found ? text.substr(equals + 1) : TextView();
    return found;
}

}  // namespace varnock
