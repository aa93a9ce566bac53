#include "query_engine/connections/connection_text.h"

#include <algorithm>

#include "platform/text/characters.h"
#include "query_engine/failure.h"

namespace varnock::engine {

namespace {

// Removes the value at the start of the text, with its ";", and returns it.
CString takeSettingValue(TextView& text) {
    text.remove_prefix(countLeadingSpaces(text));
    CString value;
    const bool isEnclosed = text.starts_with(u'"') || text.starts_with(u'{');
    if (isEnclosed) {
        const char16_t closing = text.front() == u'{' ? u'}' : u'"';
        do {
            const std::size_t end = text.find(closing, 1);
            // Doesn't show the text, because it may contain a password.
            if (end == TextView::npos)
                fail(u"A quote or brace in the connection string isn't closed.", E_INVALIDARG);
            value += text.substr(1, end - 1);
            text.remove_prefix(end + 1);
            if (text.starts_with(closing)) value += closing;
        } while (text.starts_with(closing));
    }
    const TextView rest = text.substr(0, text.find(u';'));
    text.remove_prefix(std::min(text.size(), rest.size() + 1));
    if (!isEnclosed) return trimmed(rest);
    if (!isBlankString(rest))
        fail(u"A \";\" is missing after a value in the connection string.", E_INVALIDARG);
    return value;
}

}  // namespace

std::vector<Setting> parseConnectionText(TextView text) {
    std::vector<Setting> settings;
    for (;;) {
        const std::size_t end = text.find_first_of(u"=;");
        if (end == TextView::npos) return settings;
        const TextView name = trimmed(text.substr(0, end));
        const bool hasValue = text[end] == u'=';
        text.remove_prefix(end + 1);
        if (!hasValue) continue;
        CString value = takeSettingValue(text);
        if (!name.empty()) settings.push_back({name, std::move(value)});
    }
}

CString settingText(TextView name, TextView value, TextView special) {
    const CString start = CString(name) + u"=";
    if (value.find_first_of(u";{}\"") == TextView::npos && value.find_first_of(special) == TextView::npos &&
        trimmed(value).size() == value.size())
        return start + value;
    CString doubled(value);
    doubled.replace(u"}", u"}}");
    return start + u"{" + doubled + u"}";
}

}  // namespace varnock::engine
