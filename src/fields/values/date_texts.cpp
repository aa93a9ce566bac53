/*
 * Writes dates and times as text from day numbers and seconds. The year, month, day and weekday
 * are first written separately, either from digits and the locale's names or, for calendars that
 * only the locale knows, through its date pictures. They are then put in the format's order,
 * separators beside missing elements are dropped, and one join adds the weekday and the outer
 * separators. Times use the same number writing and the same separator rule. The pieces are views
 * of the elements, the format and the locale's names, so these must exist until the join.
 */
#include "fields/values/date_texts.h"

#include "fields/formats/default_formats.h"
#include "fields/values/formatted_parts.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/errors/error_chain.h"
#include "foundation/text/locale_text.h"
#include "foundation/text/number_text.h"
#include "platform/locale/date_pictures.h"

namespace varnock {

namespace {

// Reported if an element's type has an unknown number or the locale has no name for it. The
// caller's text is still unchanged then.
constexpr ErrorNumber badDateOption{30018};

// The text of one element of a date or time. Most elements allocate no memory.
class Element {
public:
    Element() = default;
    // A copied `text_` would still point into the buffers of the original element.
    Element(const Element&) = delete;
    Element& operator=(const Element&) = delete;

    TextView text() const noexcept { return text_; }
    bool empty() const noexcept { return text_.empty(); }

    // Writes the digits backwards from the end of the buffer, so that they needn't be reversed.
    // `width` counts digits without the sign: 7 with width 2 gives "07", or " 7" if the filling is
    // a blank.
    void setNumber(LONG value, int width = 0, char16_t filling = u'0') {
        char16_t* next = std::end(digits_);
        const bool isNegative = value < 0;
        // The second condition makes the loop run once for 0. Otherwise zero would be an empty
        // text, which counts as a missing element and loses its separator.
        for (LONG rest = isNegative ? -value : value; rest > 0 || next == std::end(digits_); rest /= 10) {
            *--next = static_cast<char16_t>(u'0' + rest % 10);
        }
        while (std::end(digits_) - next < width) *--next = filling;
        // The sign comes after the filling, so that -5 with width 2 becomes "-05" and not "0-5".
        if (isNegative) *--next = u'-';
        text_ = {next, static_cast<std::size_t>(std::end(digits_) - next)};
    }
    // Refers to the name without copying it, because a locale's names are never deleted. Returns false if the
    // name is empty.
    bool setName(const CString& name) {
        text_ = name;
        return !name.empty();
    }
    bool setPicture(LCID locale, const DateFields& date, TextView picture) {
        if (!formatDatePicture(written_, locale, date, picture, PictureCalendar::ofLocale)) return false;
        text_ = written_;
        return true;
    }
    // Removes one character from a text that `setPicture` has written.
    void eraseWritten(LONG index) {
        written_.erase(index);
        // The view must be taken again, because the old one still has the length from before the
        // removal.
        text_ = written_;
    }

private:
    char16_t digits_[16];
    // Points into `digits_` or `written_`, or to a name of the locale. It stays empty for an
    // element that the format leaves out, and the separators depend on that.
    TextView text_;
    CString written_;
};

// Returns the locale in which dates of the calendar are written.
LCID localeOf(DateCalendarType type) {
    switch (type) {
        case DateCalendarType::gregorian:
            return getDefaultFieldFormats().locale();
        case DateCalendarType::gregorianUS:
        case DateCalendarType::gregorianXlitEnglish:
            return 0x0409;
        case DateCalendarType::japanese:
            return 0x0011;
        case DateCalendarType::taiwanese:
            return 0x0404;
        case DateCalendarType::korean:
            return 0x0412;
        case DateCalendarType::hijri:
        case DateCalendarType::gregorianArabic:
            return 0x0401;
        case DateCalendarType::thai:
            return 0x001E;
        case DateCalendarType::hebrew:
            return 0x000D;
        case DateCalendarType::gregorianMEFrench:
        case DateCalendarType::gregorianXlitFrench:
            return 0x040C;
    }
    // Reached only for a number that isn't listed above.
    return 0;
}

// Depends on the order of the enumeration: a calendar that is inserted between these two is also
// written through date pictures instead of from the digits in `date_`.
bool isWrittenByLocale(DateCalendarType type) {
    return type >= DateCalendarType::japanese && type <= DateCalendarType::hebrew;
}

// How the elements of a date are written. Copied from the format, so that `formatNumericShortDate` can change
// the types.
struct ElementTypes {
    explicit ElementTypes(const RDDateFieldFormatInstance& format)
        : year(format.yearType),
          month(format.monthType),
          day(format.dayType),
          weekday(format.leadingDayType) {}
    YearType year;
    MonthType month;
    DayType day;
    LeadingDayType weekday;
};

// Writes the elements of one date. Call `write` before reading them. The format and the types are
// kept as references, so both must outlive this object; the texts of the elements in turn end with
// it.
class DateElements {
public:
    DateElements(LONG day, const RDDateFieldFormatInstance& format, const ElementTypes& types)
        : format_(format), types_(types), dayNumber_(day), date_(splitDayNumber(day)) {
        // Without support for the calendar, the date is written in the Gregorian one, with the
        // names of the default locale.
        if (isCalendarAvailable(static_cast<DWORD>(format.calendarType))) calendar_ = format.calendarType;
    }

    // Returns false for invalid options and for names that the locale lacks.
    bool write() { return writeYear() && writeMonth() && writeDay() && writeWeekday(); }

    Element year;
    Element month;
    Element day;
    Element weekday;

private:
    // Lets the locale write the element if only the locale knows the calendar. `option` selects one of the
    // pictures, such as "yy". Returns false for other calendars and for unknown options.
    template <std::size_t count>
    bool byLocale(Element& element, LONG option, const TextView (&pictures)[count], TextView before = {}) {
        // A false result isn't an error yet: the callers go on to their own `switch`, which
        // handles the other calendars and rejects unknown types.
        if (!isWrittenByLocale(calendar_) || option < 0 || option >= static_cast<LONG>(count)) return false;
        const TextView picture = pictures[option];
        // An empty picture stands for an element that is left out. That is a success, and the
        // element stays empty.
        if (before.empty() && picture.empty()) return true;
        const DateFields date{.year = date_.year, .month = date_.month, .day = date_.day};
        if (before.empty()) return element.setPicture(localeOf(calendar_), date, picture);
        // If only the picture is empty, the era is written without a year.
        return element.setPicture(localeOf(calendar_), date, CString(before) + picture);
    }

    bool writeYear() {
        // The number of the type is used as the index of the picture, so the lists of pictures
        // here and in the other methods must keep the order of their enumerations.
        const LONG type = static_cast<LONG>(types_.year);
        if (calendar_ == DateCalendarType::japanese || calendar_ == DateCalendarType::taiwanese) {
            constexpr TextView eras[] = {u"gg ", u"gggg ", u""};
            const LONG era = static_cast<LONG>(format_.eraType);
            // The range of `era` must be checked first, because `eras[era]` is read as soon as the
            // call is evaluated.
            if (era >= 0 && era < 3 && byLocale(year, type, {u"y", u"yy", u""}, eras[era])) {
                // Shortens the era to the first character of its name.
                const bool isShort = format_.eraType == DateEraType::shortEra;
                // The era is followed by a blank, so a blank in second place means that the name
                // already has one character. "AB 12" becomes "A 12", while "A 12" is left as it
                // is.
                if (isShort && calendar_ == DateCalendarType::japanese && year.text().size() > 1 &&
                    year.text()[1] != u' ') {
                    year.eraseWritten(1);
                }
                return true;
            }
        } else if (byLocale(year, type, {u"yy", u"yyyy", u""})) {
            return true;
        }
        switch (types_.year) {
            case YearType::shortYear:
                // The absolute value keeps the remainder from being negative. 1905 gives 5, which
                // is filled to "05".
                year.setNumber(std::abs(date_.year) % 100, 2);
                return true;
            case YearType::longYear:
                year.setNumber(date_.year);
                return true;
            case YearType::noYear:
                return true;
        }
        return false;
    }

    bool writeMonth() {
        if (byLocale(month, static_cast<LONG>(types_.month), {u"M", u"MM", u"MMM", u"MMMM", u""}))
            return true;
        // Counts from 0, because it is added to the locale item of the first month.
        const DWORD index = static_cast<DWORD>(date_.month - 1);
        // Some languages, such as Russian, inflect the name of a month that stands beside a day.
        // The locale therefore has a second list of names, which is used if the day is shown.
        const bool hasDay = types_.day != DayType::noDay;
        switch (types_.month) {
            case MonthType::numeric:
                month.setNumber(date_.month);
                return true;
            case MonthType::leadingZeroNumeric:
                month.setNumber(date_.month, 2);
                return true;
            case MonthType::shortMonth:
                return month.setName(localeItem(
                    localeOf(calendar_),
                    (hasDay ? locale_item::shortMonthNamesInDates : locale_item::shortMonthNames) + index));
            case MonthType::longMonth:
                return month.setName(
                    localeItem(localeOf(calendar_),
                               (hasDay ? locale_item::monthNamesInDates : locale_item::monthNames) + index));
            case MonthType::noMonth:
                return true;
        }
        return false;
    }

    bool writeDay() {
        if (byLocale(day, static_cast<LONG>(types_.day), {u"d", u"dd", u""})) return true;
        switch (types_.day) {
            case DayType::numeric:
                day.setNumber(date_.day);
                return true;
            case DayType::leadingZeroNumeric:
                day.setNumber(date_.day, 2);
                return true;
            case DayType::noDay:
                return true;
        }
        return false;
    }

    bool writeWeekday() {
        if (byLocale(weekday, static_cast<LONG>(types_.weekday), {u"ddd", u"dddd", u""})) return true;
        // Converts the weekday to an index that counts from Monday, as the list of names does: 2
        // becomes 7 % 7 = 0, and 1 becomes 6.
        const DWORD fromMonday = static_cast<DWORD>((weekdayOf(dayNumber_) + 5) % 7);
        switch (types_.weekday) {
            case LeadingDayType::shortDay:
                return weekday.setName(
                    localeItem(localeOf(calendar_), locale_item::shortDayNames + fromMonday));
            case LeadingDayType::longDay:
                return weekday.setName(localeItem(localeOf(calendar_), locale_item::dayNames + fromMonday));
            case LeadingDayType::noDay:
                return true;
        }
        return false;
    }

    const RDDateFieldFormatInstance& format_;
    const ElementTypes& types_;
    // Kept beside `date_` because the weekday is computed from the day number.
    LONG dayNumber_;
    DateParts date_;
    DateCalendarType calendar_ = DateCalendarType::gregorian;
};

struct Enclosure {
    TextView before;
    TextView after;
};
Enclosure enclosureOf(LeadingDayEnclosure type) {
    switch (type) {
        case LeadingDayEnclosure::parentheses:
            return {u"(", u")"};
        case LeadingDayEnclosure::fullwidthParentheses:
            return {u"\uFF08", u"\uFF09"};
        case LeadingDayEnclosure::brackets:
            return {u"[", u"]"};
        case LeadingDayEnclosure::fullwidthBrackets:
            return {u"\uFF3B", u"\uFF3D"};
        // An unknown number also ends without an enclosure. Unlike an unknown element type, it
        // isn't reported as an error.
        case LeadingDayEnclosure::none:
            break;
    }
    return {};
}

// The three elements of a date or time, with the separators between them.
struct Sequence {
    TextView first;
    TextView firstSeparator;
    TextView second;
    TextView secondSeparator;
    TextView third;

    // Keeps a separator only where it stands between two elements that are present. If the second
    // element is missing, the first separator joins the outer two: "5", "/", "", "-", "2024"
    // becomes "5/2024". The text of the sequence thus neither starts nor ends with a separator of
    // its own.
    void dropNeedlessSeparators() {
        if (first.empty() || (second.empty() && third.empty())) firstSeparator = {};
        if (second.empty() || third.empty()) secondSeparator = {};
    }
};

// The separators belong to positions, not to elements: the first one follows the day in one order
// and the year in another. An unknown order gives an empty sequence without an error.
Sequence inOrder(DateOrder order, TextView year, TextView month, TextView day,
                 const RDDateFieldFormatInstance& format) {
    Sequence result;
    switch (order) {
        case DateOrder::yearMonthDay:
            result = {year, format.firstSeparator, month, format.secondSeparator, day};
            break;
        case DateOrder::dayMonthYear:
            result = {day, format.firstSeparator, month, format.secondSeparator, year};
            break;
        case DateOrder::monthDayYear:
            result = {month, format.firstSeparator, day, format.secondSeparator, year};
            break;
        default:
            return result;
    }
    result.dropNeedlessSeparators();
    return result;
}

// Does the work for `formatDate` and `formatNumericShortDate`. The types are passed separately, so
// that a caller can override those of the format; everything else, such as order and separators,
// comes from the format itself.
ErrorNumber writeDateWith(CString& text, LONG day, const RDDateFieldFormatInstance& format,
                          const ElementTypes& types) {
    if (day == noDay) return errors::none;
    // Must stay alive until `assignJoined` returns, because `date` and `weekday` only refer to its
    // elements.
    DateElements elements(day, format, types);
    if (!elements.write()) return setError(badDateOption);
    const Sequence date =
        inOrder(format.dateOrder, elements.year.text(), elements.month.text(), elements.day.text(), format);

    // Without a weekday, its enclosure and separator must go too, or an empty pair such as "()"
    // would remain beside the date.
    const bool hasWeekday = types.weekday != LeadingDayType::noDay;
    const Enclosure enclosure = hasWeekday ? enclosureOf(format.leadingDayEnclosure) : Enclosure();
    const TextView separator = hasWeekday ? format.leadingDaySeparator.view() : TextView();
    const TextView weekday = elements.weekday.text();
    // The prefix and suffix separators enclose the date alone, so the weekday stands outside them
    // on either side. Dates without a weekday take the second branch, where the last four pieces
    // are empty.
    if (hasWeekday && format.leadingDayPosition == LeadingDayPosition::leading) {
        assignJoined(text, {enclosure.before, weekday, enclosure.after, separator, format.prefixSeparator,
                            date.first, date.firstSeparator, date.second, date.secondSeparator, date.third,
                            format.suffixSeparator});
    } else {
        assignJoined(text, {format.prefixSeparator, date.first, date.firstSeparator, date.second,
                            date.secondSeparator, date.third, format.suffixSeparator, separator,
                            enclosure.before, weekday, enclosure.after});
    }
    return errors::none;
}

// Any other type leaves the element empty, so that `dropNeedlessSeparators` removes its separator
// as well. 7 becomes "07" or " 7".
void setTimeElement(Element& element, TimeElementType type, LONG value) {
    if (type == TimeElementType::twoDigits) element.setNumber(value, 2);
    if (type == TimeElementType::blankForZero) element.setNumber(value, 2, u' ');
}

}  // namespace

ErrorNumber formatDate(CString& text, LONG day, const RDDateFieldFormatInstance& format) {
    return writeDateWith(text, day, format, ElementTypes(format));
}

void formatTime(CString& text, LONG seconds, const RDTimeFieldFormatInstance& format) {
    if (seconds == noTime) return;
    // Changes only the local copy. It must come before the split and before `isAfternoon`, which
    // both read it.
    normalizeSeconds(seconds);
    const auto [hour, minute, second] = splitTimeSeconds(seconds);

    const bool isTwelveHours = format.timeBase == TimeBase::twelveHours;
    Element elements[3];
    // Maps hours to 1 through 12: 0 gives 11 % 12 + 1 = 12, 12 gives 23 % 12 + 1 = 12, and 13
    // gives 24 % 12 + 1 = 1.
    setTimeElement(elements[0], format.hourType, isTwelveHours ? (hour + 11) % 12 + 1 : hour);
    setTimeElement(elements[1], format.minuteType, minute);
    setTimeElement(elements[2], format.secondType, second);
    Sequence time{elements[0].text(), format.hourMinuteSeparator, elements[1].text(),
                  format.minuteSecondSeparator, elements[2].text()};
    time.dropNeedlessSeparators();

    // No separator is added beside the marker, so any blank between it and the time must be part
    // of the format's string.
    const TextView marker =
        isTwelveHours ? (isAfternoon(seconds) ? format.pmString : format.amString).view() : TextView();
    const bool isBefore = format.amPmType == AmPmType::before;
    assignJoined(text, {isBefore ? marker : TextView(), time.first, time.firstSeparator, time.second,
                        time.secondSeparator, time.third, isBefore ? TextView() : marker});
}

ErrorNumber formatDateTime(CString& text, LONG day, LONG seconds, const RDFieldFormatInstance& format) {
    // If only one of the two is missing, its text stays empty below and the other is written
    // alone.
    if (day == noDay && seconds == noTime) return errors::none;
    const DateTimeOrder order = format.dateTime()->order;
    CString date;
    CString time;
    if (order != DateTimeOrder::timeOnly) {
        if (ErrorNumber error = formatDate(date, day, *format.date())) return error;
    }
    if (order != DateTimeOrder::dateOnly) formatTime(time, seconds, *format.time());
    // The separator needs a text on both sides. This is also why the orders with only a date or
    // only a time can share a branch with `dateThenTime`: their other text is empty.
    const TextView separator =
        date.empty() || time.empty() ? TextView() : format.dateTime()->separator.view();
    switch (order) {
        case DateTimeOrder::dateThenTime:
        case DateTimeOrder::dateOnly:
        case DateTimeOrder::timeOnly:
            assignJoined(text, {date, separator, time});
            break;
        case DateTimeOrder::timeThenDate:
            assignJoined(text, {time, separator, date});
            break;
        // An unknown order empties the text but isn't an error.
        default:
            text.clear();
    }
    return errors::none;
}

// Formats the day again and searches for the result, so `day` and `format` must be those that the
// text was written with. If the date occurs more than once, the first place counts.
TextView findDate(TextView dateTime, LONG day, const RDFieldFormatInstance& format) {
    CString date;
    if (formatDate(date, day, *format.date()) || date.empty()) return {};
    const std::size_t at = dateTime.find(date);
    // Refers to the caller's text and not to the local `date`, which is deleted on return.
    return at == dateTime.npos ? TextView() : dateTime.substr(at, date.view().size());
}

ErrorNumber formatNumericShortDate(CString& text, LONG day) {
    const RDDateFieldFormatInstance& format = getDefaultFieldFormats().systemFormat().date();
    ElementTypes types(format);
    types.year = YearType::longYear;
    // Names have higher numbers than numerals, and so does `noMonth`, as the order of the pictures
    // in `writeMonth` shows. All of them become two digits, such as "03" for March, while a
    // numeric type is kept.
    if (types.month >= MonthType::shortMonth) types.month = MonthType::leadingZeroNumeric;
    types.weekday = LeadingDayType::noDay;
    return writeDateWith(text, day, format, types);
}

}  // namespace varnock
