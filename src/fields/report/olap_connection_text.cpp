#include "fields/report/olap_connection_text.h"

#include <algorithm>
#include <map>
#include <optional>
#include <vector>

#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

constexpr auto none = TextView::npos;

struct Setting {
    TextView text;  // with its name
    TextView name;
    TextView value;  // without quotes

    bool isPassword() const {
        TextView plain = name;
        while (plain.starts_with(u' ')) plain.remove_prefix(1);
        while (plain.ends_with(u' ')) plain.remove_suffix(1);
        return std::ranges::any_of(std::initializer_list<TextView>{u"PASSWORD", u"PWD", u"PASSWD"},
                                   [plain](TextView word) { return compareStringsNoCase(plain, word) == 0; });
    }
};

struct ConnectionText {
    std::vector<Setting> settings;
    std::optional<TextView> cube;

    explicit ConnectionText(TextView text) {
        for (std::size_t start = 0; start < text.size();) {
            const std::size_t equals = text.find_first_of(u"=;", start);
            const bool hasValue = equals != none && text[equals] == u'=';
            const std::size_t value = hasValue ? equals + 1 : start;
            const std::size_t behindQuotes = hasValue ? endOfQuotes(text, value) : start;
            std::size_t end = std::min(text.find(u';', behindQuotes), text.size());
            const std::size_t next = end + 1;
            if (end == text.size()) {
                // Passwords may hold the mark, too.
                const std::size_t mark = text.rfind(u'#');
                if (mark != none && mark >= behindQuotes) {
                    cube = text.substr(mark + 1);
                    end = mark;
                }
            }
            Setting& setting = settings.emplace_back();
            setting.text = text.substr(start, end - start);
            setting.name = hasValue ? text.substr(start, equals - start) : setting.text;
            if (behindQuotes > value + 1) {
                setting.value = text.substr(value + 1, behindQuotes - value - 2);
            } else if (hasValue) {
                setting.value = text.substr(value, end - value);
            }
            start = next;
        }
    }

private:
    // Behind a value in quotes; `start` when it has none. Quotes within the value are doubled.
    static std::size_t endOfQuotes(TextView text, std::size_t start) {
        if (start == text.size() || text[start] != u'"') return start;
        std::size_t quote = text.find(u'"', start + 1);
        while (quote != none && quote + 1 < text.size() && text[quote + 1] == u'"') {
            quote = text.find(u'"', quote + 2);
        }
        return quote == none ? text.size() : quote + 1;
    }
};

}  // namespace

bool sameOlapConnectionText(TextView a, TextView b) {
    const ConnectionText first(a);
    const ConnectionText second(b);
    if (first.cube != second.cube || first.settings.empty() != second.settings.empty()) return false;
    if (first.settings.empty()) return true;
    // The first setting says what kind of connection it is.
    const Setting& kind = first.settings.front();
    const Setting& otherKind = second.settings.front();
    if (kind.text != otherKind.text && !(kind.isPassword() && otherKind.isPassword())) return false;

    const auto byName = [](const ConnectionText& text) {
        std::map<TextView, TextView> values;
        for (const Setting& setting : text.settings) {
            if (!setting.text.empty() && !setting.isPassword()) values[setting.name] = setting.value;
        }
        return values;
    };
    return std::ranges::equal(byName(first), byName(second), [](const auto& one, const auto& other) {
        return one.first == other.first && compareStringsNoCase(one.second, other.second) == 0;
    });
}

CString withoutOlapPassword(const CString& text) {
    const ConnectionText parts(text);
    if (std::ranges::none_of(parts.settings, &Setting::isPassword)) return text;
    CString rest;
    for (const Setting& setting : parts.settings) {
        if (setting.isPassword()) continue;
        if (!rest.empty()) rest += u';';
        rest += setting.text;
    }
    if (parts.cube) rest = rest + u'#' + *parts.cube;
    return rest;
}

}  // namespace varnock
