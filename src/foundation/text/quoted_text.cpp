#include "foundation/text/quoted_text.h"

#include <algorithm>

namespace varnock {

std::size_t CZQuotedText::countQuotes(TextView text) const noexcept {
    return static_cast<std::size_t>(std::ranges::count(text, quote_));
}

CString CZQuotedText::quote(TextView text) const {
    CString result;
    char16_t* to = result.writable(static_cast<LONG>(text.size() + countQuotes(text) + 2));
    *to++ = quote_;
    for (const char16_t character : text) {
        if (character == quote_) *to++ = quote_;
        *to++ = character;
    }
    *to = quote_;
    return result;
}

bool CZQuotedText::findTokenEnd(TextView text, std::size_t& end) const noexcept {
    end = 0;
    if (text.empty() || text.front() != quote_) return false;
    for (std::size_t at = 1; at < text.size(); ++at) {
        if (text[at] != quote_) continue;
        ++at;
        if (at < text.size() && text[at] == quote_) continue;
        end = at;
        return true;
    }
    return false;
}

bool CZQuotedText::takeToken(TextView text, TextView& token, TextView& rest) const noexcept {
    std::size_t end;
    const bool found = findTokenEnd(text, end);
    token = text.substr(0, end);
    rest = found ? text.substr(end) : TextView();
    return found;
}

bool CZQuotedText::parseAttribute(TextView text, TextView& name, TextView& value,
                                  TextView& rest) const noexcept {
    TextView behindName;
    const bool found = splitAtEquals(text, name, behindName);
    if (!takeToken(behindName, value, rest) || !found) {
        name = value = rest = {};
        return false;
    }
    if (rest.starts_with(u';')) rest.remove_prefix(1);
    return true;
}

bool splitAtEquals(TextView text, TextView& name, TextView& rest) noexcept {
    const std::size_t at = text.find(u'=');
    const bool found = at != TextView::npos;
    name = found ? text.substr(0, at) : TextView();
    rest = found ? text.substr(at + 1) : TextView();
    return found;
}

}  // namespace varnock
