#include "platform/locale/picture_pattern.h"

#include <algorithm>

#include "platform/text/characters.h"

namespace varnock {

namespace {

CString lettersFor(char16_t letter, std::size_t count) {
    switch (letter) {
        case u'y':
            // Always writes four digits, because a year without its century would be read back wrong.
            return u"yyyy";
        case u'M':
        case u'L':
            return CString(std::min<std::size_t>(count, 4), u'M');
        case u'E':
        case u'c':
            return count < 4 ? u"ddd" : u"dddd";
        case u'd':
        case u'm':
        case u's':
            return CString(count, letter);
        case u'h':
        case u'K':
            return CString(count, u'h');
        case u'H':
        case u'k':
            return CString(count, u'H');
        case u'a':
        case u'b':
        case u'B':
            return u"tt";
        default:
            return {};
    }
}

}  // namespace

CString plainText(const icu::UnicodeString& text) {
    CString result;
    for (int32_t i = 0; i < text.length(); ++i) {
        const char16_t unit = text[i];
        if (unit == 0x200E || unit == 0x200F || unit == 0x061C) continue;
        result += unit == 0x202F ? u'\u00A0' : unit;
    }
    return result;
}

CString pictureFromPattern(const icu::UnicodeString& pattern) {
    const CString text = plainText(pattern);
    const TextView view = text;
    CString picture;
    for (std::size_t at = 0; at < view.size();) {
        const char16_t unit = view[at];
        if (unit == u'\'') {
            const std::size_t end = std::min(view.find(u'\'', at + 1), view.size() - 1) + 1;
            picture += view.substr(at, end - at);
            at = end;
        } else if (isAsciiLetter(unit)) {
            const std::size_t end = std::min(view.find_first_not_of(unit, at), view.size());
            picture += lettersFor(unit, end - at);
            at = end;
        } else {
            picture += unit == 0x00A0 ? u' ' : unit;
            ++at;
        }
    }
    // Replaces the double blank that an omitted era may leave.
    picture.replace(u"  ", u" ");
    picture.trim();
    return picture;
}

}  // namespace varnock
