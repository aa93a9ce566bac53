#include "fields/report/olap_connection_text.h"

#include <algorithm>
#include <map>
#include <optional>
#include <vector>

#include "foundation/text/connection_text.h"
#include "foundation/text/quoted_text.h"
#include "foundation/text/scrambler.h"
#include "foundation/text/text_compare.h"
#include "platform/text/secret_names.h"

namespace varnock {

namespace {

constexpr auto none = TextView::npos;

// From this version on, files store texts in the form of `encryptConnectionText`.
constexpr WORD presentTexts = 10;

struct Setting {
    TextView text;  // name and value
    TextView name;
    TextView value;      // with its quotes
    char16_t quote = 0;  // 0 without quotes

    bool isPassword() const { return isNameOfSecret(trimmed(name)); }
    // Returns the value without its quotes.
    CString plainValue() const {
        const CZQuotedText quotes(quote);
        if (!quote) return value;
        return quotes.unquote(quotes.findTokenEnd(value) ? CString(value) : CString(value) + quote);
    }
};

struct ConnectionText {
    std::vector<Setting> settings;
    std::optional<TextView> cube;

    explicit ConnectionText(TextView text) {
        for (std::size_t start = 0; start < text.size();) {
            Setting setting;
            std::size_t end = start;  // ignores any ";" or "#" before this position
            if (const std::size_t equals = text.find_first_of(u"=;", start);
                equals != none && text[equals] == u'=') {
                setting.name = text.substr(start, equals - start);
                end = equals + 1 + countLeadingSpaces(text.substr(equals + 1));
                setting.value = takeQuoted(text.substr(end), setting.quote);
                end += setting.value.size();
            }
            std::size_t next = std::min(text.find(u';', end), text.size());
            setting.text = text.substr(start, next - start);
            if (next == text.size()) {
                // Searches for the last "#", because passwords may contain one too.
                const std::size_t mark = text.rfind(u'#');
                if (mark != none && mark >= end) {
                    cube = text.substr(mark + 1);
                    setting.text = text.substr(start, mark - start);
                }
            }
            if (!setting.quote) setting.value = setting.text.substr(end - start);
            if (setting.name.empty()) setting.name = setting.text;
            settings.push_back(setting);
            start = next + 1;
        }
    }

private:
    // Returns the quoted value at the start of the text. If the closing quote is missing, the value extends
    // to the end. An apostrophe is a quote only if the value also ends with one.
    static TextView takeQuoted(TextView text, char16_t& quote) {
        if (!text.starts_with(u'"') && !text.starts_with(u'\'')) return {};
        const std::optional<std::size_t> end = CZQuotedText(text[0]).findTokenEnd(text);
        if (text[0] == u'\'') {
            if (!end) return {};
            const TextView rest = text.substr(*end + countLeadingSpaces(text.substr(*end)));
            if (!rest.empty() && rest[0] != u';' && rest[0] != u'#') return {};
        }
        quote = text[0];
        return text.substr(0, end.value_or(text.size()));
    }
};

// Returns the text without passwords, or none if it has no password. The recursion is never deep, because
// each level of nesting doubles the quotes.
std::optional<CString> withoutPasswords(TextView text, TextView cube = {}) {
    const ConnectionText parts(text);
    CString rest;
    bool isFirst = true;
    bool found = false;
    for (const Setting& setting : parts.settings) {
        if (setting.isPassword()) {
            found = true;
            continue;
        }
        if (!std::exchange(isFirst, false)) rest += u';';
        const std::optional<CString> value =
            setting.quote ? withoutPasswords(setting.plainValue()) : std::nullopt;
        if (!value) {
            rest += setting.text;
            continue;
        }
        found = true;
        const auto before = static_cast<std::size_t>(setting.value.data() - setting.text.data());
        rest += setting.text.substr(0, before);
        rest += CZQuotedText(setting.quote).quote(*value);
        rest += setting.text.substr(before + setting.value.size());
    }
    if (!found) return {};
    if (parts.cube) {
        // Drops the text after the "#" if it may belong to a password without quotes.
        const Setting& last = parts.settings.back();
        if (!last.isPassword() || last.quote || compareStringsNoCase(*parts.cube, cube) == 0) {
            rest = rest + u'#' + *parts.cube;
        }
    }
    return rest;
}

CString readable(const CString& text) {
    return isScrambledText(text) ? decryptConnectionText(text) : text;
}

// Returns the scrambled part of a text from before version 10: the value of "URI" or, without that setting,
// the whole text.
TextView scrambledPart(TextView text) {
    constexpr TextView uri = u"URI=";
    constexpr TextView user = u";USR=";
    const std::size_t start = text.find(uri);
    if (start == none) return text;
    // Skips the quotes around the values of "URI" and "USR".
    TextView part = text.substr(std::min(start + uri.size() + 1, text.size()));
    if (!part.empty()) part.remove_suffix(1);
    const std::size_t end = part.find(user);
    return end != none && end > 0 ? part.substr(0, end - 1) : part;
}

}  // namespace

CString upgradeOlapConnectionText(const CString& text, const CString& cube, WORD fileVersion) {
    if (fileVersion >= presentTexts) {
        if (text.empty() || isScrambledText(text)) return text;
        const std::optional<ConnectionTextKey> key = configuredConnectionTextKey();
        if (!key) return text;
        const CString plain = decryptConnectionText(text, *key);
        return isReadableText(plain) ? encryptConnectionText(plain) : text;
    }
    CString plain = unscrambleText(scrambledPart(text));
    if (!isReadableText(plain)) return text;
    if (!cube.empty() && plain.find(u'#') < 0) plain = plain + u'#' + cube;
    return encryptConnectionText(plain);
}

bool sameOlapConnectionText(const CString& a, const CString& b) {
    if (a == b) return true;
    const CString texts[] = {readable(a), readable(b)};
    const ConnectionText first(texts[0]);
    const ConnectionText second(texts[1]);
    if (first.cube != second.cube || first.settings.empty() != second.settings.empty()) return false;
    if (first.settings.empty()) return true;
    // Compares the first setting as a whole, because it says what kind of connection it is.
    const Setting& kind = first.settings.front();
    const Setting& otherKind = second.settings.front();
    if (kind.text != otherKind.text && !(kind.isPassword() && otherKind.isPassword())) return false;

    const auto byName = [](const ConnectionText& text) {
        std::map<TextView, CString> values;
        for (const Setting& setting : text.settings) {
            if (setting.text.empty() || setting.isPassword()) continue;
            const CString value = setting.plainValue();
            values[setting.name] = withoutPasswords(value).value_or(value);
        }
        return values;
    };
    return std::ranges::equal(byName(first), byName(second), [](const auto& one, const auto& other) {
        return one.first == other.first && compareStringsNoCase(one.second, other.second) == 0;
    });
}

CString* OlapConnectionSettings::find(TextView name) {
    const auto found = std::ranges::find_if(
        values, [name](const auto& value) { return compareStringsNoCase(value.first, name) == 0; });
    return found == values.end() ? nullptr : &found->second;
}

OlapConnectionSettings splitOlapConnectionText(const CString& text, const CString& cube) {
    const CString plain = readable(text);
    const ConnectionText parts(plain);
    OlapConnectionSettings settings{{}, parts.cube ? CString(*parts.cube) : cube};
    for (const Setting& setting : parts.settings) {
        if (setting.name != setting.text)
            settings.values.emplace_back(trimmed(setting.name), setting.plainValue());
    }
    return settings;
}

CString joinOlapConnectionText(const OlapConnectionSettings& settings) {
    CString text;
    for (const auto& [name, value] : settings.values)
        text += (text.empty() ? u"" : u";") + name + u'=' + CZQuotedText().quote(value);
    return encryptConnectionText(text + u'#' + settings.cube);
}

CString withoutOlapPassword(const CString& text, TextView cube) {
    const std::optional<CString> rest = withoutPasswords(readable(text), cube);
    if (!rest) return text;
    return isScrambledText(text) ? encryptConnectionText(*rest) : *rest;
}

}  // namespace varnock
