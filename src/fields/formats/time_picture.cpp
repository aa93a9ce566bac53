// Converts a locale's time pictures, such as "h:mm tt", to time formats.
#include <algorithm>

#include "fields/formats/time_format.h"

namespace varnock {

namespace {

constexpr TextView elements = u"hHmst";

class TimePicture {
public:
    explicit TimePicture(TextView text) : rest_(text) {}

    bool atEnd() const { return rest_.empty(); }
    char16_t next() const { return rest_.empty() ? u'\0' : rest_.front(); }
    bool isAtElement() const { return !rest_.empty() && elements.find(rest_.front()) != TextView::npos; }

    // Skips one or two of the letters. Returns true for two.
    bool takeElement(TextView letters) {
        const bool doubled = rest_.size() > 1 && letters.find(rest_[1]) != TextView::npos;
        rest_.remove_prefix(doubled ? 2 : 1);
        return doubled;
    }
    void skip() { rest_.remove_prefix(1); }

    // Reads the text before the next element. Letters in quotes don't begin an element.
    CString takeSeparator() {
        std::u16string text;
        while (!rest_.empty() && !isAtElement()) {
            const char16_t character = rest_.front();
            rest_.remove_prefix(1);
            if (character != u'\'' && character != u'"') {
                text += character;
                continue;
            }
            const std::size_t end = std::min(rest_.find_first_of(u"'\""), rest_.size());
            text += rest_.substr(0, end);
            rest_.remove_prefix(std::min(end + 1, rest_.size()));
        }
        return CString(text);
    }

private:
    TextView rest_;
};

TimeElementType typeOf(bool doubled) {
    return doubled ? TimeElementType::twoDigits : TimeElementType::blankForZero;
}

}  // namespace

bool RDTimeFieldFormatInstance::applyWindowsTimePicture(TextView text) {
    TimePicture picture(text);
    secondType = TimeElementType::none;
    if (!picture.isAtElement()) return false;

    bool hasMarker = false;
    if (picture.next() == u't') {
        amPmType = AmPmType::before;
        picture.takeElement(u"t");
        hasMarker = true;
    }
    while (!picture.atEnd()) {
        switch (picture.next()) {
            case u'h':
            case u'H':
                timeBase = picture.next() == u'h' ? TimeBase::twelveHours : TimeBase::twentyFourHours;
                hourType = typeOf(picture.takeElement(u"hH"));
                hourMinuteSeparator = picture.takeSeparator();
                break;
            case u'm':
                minuteType = typeOf(picture.takeElement(u"m"));
                minuteSecondSeparator = picture.takeSeparator();
                break;
            case u's':
                secondType = typeOf(picture.takeElement(u"s"));
                break;
            case u't':
                if (hasMarker) return false;
                amPmType = AmPmType::after;
                picture.takeElement(u"t");
                return picture.atEnd();
            case u' ':
                picture.skip();
                break;
            default:
                return false;
        }
    }
    return true;
}

}  // namespace varnock
