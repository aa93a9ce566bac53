#include "fields/values/picture_hints.h"

#include "fields/formats/default_formats.h"
#include "foundation/text/message_texts.h"

namespace varnock {

namespace {

// The letters for one element of a picture: `common` are those that programs know, such as "yyyy", and
// `localized` is the number of the message with the letters in the user's language.
struct Letters {
    const char16_t* common;
    LONG localized;
};
constexpr Letters nothing{u"", 0};

class Hint {
public:
    Hint(bool quoteSeparators, bool localizedLetters)
        : quotes_(quoteSeparators), localized_(localizedLetters) {}

    CString letters(const Letters& letters) const {
        CString text;
        if (localized_ && letters.localized && loadMessageText(letters.localized, text)) return text;
        return letters.common;
    }
    CString join(const Letters (&elements)[3], const CString& first, const CString& second) const {
        const CString texts[] = {letters(elements[0]), letters(elements[1]), letters(elements[2])};
        CString text = texts[0];
        if (!texts[0].empty() && !(texts[1].empty() && texts[2].empty())) text += separator(first);
        text += texts[1];
        if (!texts[1].empty() && !texts[2].empty()) text += separator(second);
        return text += texts[2];
    }
    CString finish(CString text) const {
        if (!quotes_) text.makeUpper();
        return text;
    }

private:
    CString separator(const CString& text) const { return quotes_ ? u"'" + text + u"'" : text; }

    bool quotes_;
    bool localized_;
};

Letters pick(TimeElementType type, Letters twoDigits, Letters blankForZero) {
    switch (type) {
        case TimeElementType::twoDigits:
            return twoDigits;
        case TimeElementType::blankForZero:
            return blankForZero;
        case TimeElementType::none:
            break;
    }
    return nothing;
}

}  // namespace

CString buildDatePictureHint(bool quoteSeparators, bool localizedLetters) {
    const RDDateFieldFormatInstance& format = getDefaultFieldFormats().systemFormat().date();
    const Letters year = format.yearType == YearType::noYear ? nothing : Letters{u"yyyy", 17584};
    const Letters month = format.monthType == MonthType::numeric   ? Letters{u"M", 17586}
                          : format.monthType == MonthType::noMonth ? nothing
                                                                   : Letters{u"MM", 17585};
    const Letters day = format.dayType == DayType::numeric ? Letters{u"d", 17588}
                        : format.dayType == DayType::noDay ? nothing
                                                           : Letters{u"dd", 17587};
    const Hint hint(quoteSeparators, localizedLetters);
    const auto join = [&](const Letters(&elements)[3]) {
        return hint.finish(hint.join(elements, format.firstSeparator, format.secondSeparator));
    };
    switch (format.dateOrder) {
        case DateOrder::yearMonthDay:
            return join({year, month, day});
        case DateOrder::dayMonthYear:
            return join({day, month, year});
        case DateOrder::monthDayYear:
            return join({month, day, year});
    }
    return {};
}

CString buildTimePictureHint(bool quoteSeparators, bool localizedLetters, bool ofDateTime) {
    const RDTimeFieldFormatInstance& format =
        getDefaultFieldFormats().getFormat(ofDateTime ? ValueType::dateTime : ValueType::time)->time();
    const bool isTwelveHours = format.timeBase == TimeBase::twelveHours;
    const Letters hour = isTwelveHours ? pick(format.hourType, {u"hh", 17591}, {u"h", 17592})
                                       : pick(format.hourType, {u"HH", 17593}, {u"H", 17594});
    const Letters minute = pick(format.minuteType, {u"mm", 17595}, {u"mm", 17596});
    const Letters second = pick(format.secondType, {u"ss", 17597}, {u"s", 17598});
    const Hint hint(quoteSeparators, localizedLetters);
    CString text =
        hint.join({hour, minute, second}, format.hourMinuteSeparator, format.minuteSecondSeparator);
    if (isTwelveHours) {
        const CString marker = hint.letters({u"tt", 17599});
        text = format.amPmType == AmPmType::before ? marker + u" " + text : text + u" " + marker;
    }
    return hint.finish(std::move(text));
}

}  // namespace varnock
