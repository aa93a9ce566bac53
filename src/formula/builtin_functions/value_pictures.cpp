#include "formula/builtin_functions/value_pictures.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "formula/evaluator/collections.h"
#include "foundation/dates/day_numbers.h"
#include "foundation/text/number_text.h"
#include "platform/locale/locale_items.h"

namespace varnock {

namespace {

enum class Picture {
    shortYear,
    year,
    month,
    paddedMonth,
    shortMonthName,
    monthName,
    day,
    paddedDay,
    shortDayName,
    dayName,
    hour12,
    paddedHour12,
    hour24,
    paddedHour24,
    minute,
    paddedMinute,
    second,
    paddedSecond,
    halfDayLetter,
    halfDay,
    literal
};

struct PictureRow {
    TextView letters;
    Picture picture;
    DWORD longest;
};

// The longest name of a month or day in any language.
constexpr DWORD maxNameLength = 30;

constexpr PictureRow pictures[] = {{u"yy", Picture::shortYear, 2},
                                   {u"yyyy", Picture::year, 4},
                                   {u"M", Picture::month, 2},
                                   {u"MM", Picture::paddedMonth, 2},
                                   {u"MMM", Picture::shortMonthName, maxNameLength},
                                   {u"MMMM", Picture::monthName, maxNameLength},
                                   {u"d", Picture::day, 2},
                                   {u"dd", Picture::paddedDay, 2},
                                   {u"ddd", Picture::shortDayName, maxNameLength},
                                   {u"dddd", Picture::dayName, maxNameLength},
                                   {u"h", Picture::hour12, 2},
                                   {u"hh", Picture::paddedHour12, 2},
                                   {u"H", Picture::hour24, 2},
                                   {u"HH", Picture::paddedHour24, 2},
                                   {u"m", Picture::minute, 2},
                                   {u"mm", Picture::paddedMinute, 2},
                                   {u"s", Picture::second, 2},
                                   {u"ss", Picture::paddedSecond, 2},
                                   {u"t", Picture::halfDayLetter, 1},
                                   {u"tt", Picture::halfDay, 0}};

// Splits a picture such as "d MMMM" into tokens. Calls `visit` with each token's kind, its text if it is
// literal, and the maximum length of its value. False if the picture is invalid.
template <class Visit>
bool forEachToken(TextView text, bool allowsDates, bool allowsTimes, Visit visit) {
    const auto isLetter = [=](char16_t c) {
        return (allowsDates && (c == u'y' || c == u'M' || c == u'd')) ||
               (allowsTimes && (c == u'h' || c == u'H' || c == u'm' || c == u's' || c == u't'));
    };
    const auto isQuote = [](char16_t c) { return c == u'"' || c == u'\''; };
    while (!text.empty()) {
        std::size_t length = 1;
        if (isQuote(text[0])) {
            const std::size_t end = text.find(text[0], 1);
            if (end == TextView::npos) return false;
            visit(Picture::literal, text.substr(1, end - 1), 0u);
            length = end + 1;
        } else if (isLetter(text[0])) {
            while (length < text.size() && text[length] == text[0]) ++length;
            const auto row = std::ranges::find(pictures, text.substr(0, length), &PictureRow::letters);
            if (row == std::end(pictures)) return false;
            visit(row->picture, TextView(), row->longest);
        } else {
            while (length < text.size() && !isQuote(text[length]) && !isLetter(text[length])) ++length;
            visit(Picture::literal, text.substr(0, length), 0u);
        }
        text.remove_prefix(length);
    }
    return true;
}

class Writer {
public:
    // `hasDay` says whether the picture has a day of the month, because some languages then use other forms
    // of the months' names.
    Writer(LONG day, LONG seconds, TextView am, TextView pm, bool hasDay, CString& text)
        : day_(day),
          date_(splitDayNumber(std::max<LONG>(day, 0))),
          time_(splitTimeSeconds(std::max<LONG>(seconds, 0))),
          text_(text),
          monthNames_(hasDay ? locale_item::monthNamesInDates : locale_item::monthNames),
          shortMonthNames_(hasDay ? locale_item::shortMonthNamesInDates : locale_item::shortMonthNames),
          halfDay_(isAfternoon(seconds) ? pm : am) {}

    void write(Picture picture, TextView literal) {
        if (day_ == noDay && picture <= Picture::dayName) return;
        const LONG hour12 = time_.hour % 12 == 0 ? 12 : time_.hour % 12;
        switch (picture) {
            case Picture::shortYear:
                return number(date_.year % 100, true);
            case Picture::year:
                return number(date_.year, true, 0);
            case Picture::month:
                return number(date_.month, true, 0);
            case Picture::paddedMonth:
                return number(date_.month, true);
            case Picture::shortMonthName:
                return name(shortMonthNames_, date_.month - 1);
            case Picture::monthName:
                return name(monthNames_, date_.month - 1);
            case Picture::day:
                return number(date_.day, false);
            case Picture::paddedDay:
                return number(date_.day, true);
            case Picture::shortDayName:
                return name(locale_item::shortDayNames, dayFromMonday());
            case Picture::dayName:
                return name(locale_item::dayNames, dayFromMonday());
            case Picture::hour12:
                return number(hour12, false);
            case Picture::paddedHour12:
                return number(hour12, true);
            case Picture::hour24:
                return number(time_.hour, false);
            case Picture::paddedHour24:
                return number(time_.hour, true);
            case Picture::minute:
                return number(time_.minute, false);
            case Picture::paddedMinute:
                return number(time_.minute, true);
            case Picture::second:
                return number(time_.second, false);
            case Picture::paddedSecond:
                return number(time_.second, true);
            case Picture::halfDayLetter:
                text_ += halfDay_.substr(0, 1);
                return;
            case Picture::halfDay:
                text_ += halfDay_;
                return;
            case Picture::literal:
                text_ += literal;
                return;
        }
    }

private:
    void number(LONG value, bool zeros, int width = 2) {
        CString digits;
        // Writes a minus sign, because date ranges that are open into the past begin in a negative year.
        if (value < 0) text_ += u'-';
        formatULong(digits, static_cast<DWORD>(std::abs(value)), zeros, width);
        text_ += digits;
    }
    void name(DWORD names, LONG index) {
        text_ += localeItem(systemDefaultLocale, names + static_cast<DWORD>(index));
    }
    LONG dayFromMonday() const { return (weekdayOf(day_) + 5) % 7; }

    LONG day_;
    DateParts date_;
    TimeParts time_;
    CString& text_;
    DWORD monthNames_;
    DWORD shortMonthNames_;
    TextView halfDay_;
};

bool writePicture(LONG day, LONG seconds, TextView picture, bool dates, bool times, TextView am, TextView pm,
                  CString& text) {
    const bool isMissing = (!dates || day == noDay) && (!times || seconds == noTime);
    bool hasDay = false;
    forEachToken(picture, dates, times, [&](Picture token, TextView, DWORD) {
        hasDay = hasDay || token == Picture::day || token == Picture::paddedDay;
    });
    CString written;
    Writer writer(day, seconds, am, pm, hasDay, written);
    const bool isSound = forEachToken(picture, dates, times, [&](Picture token, TextView literal, DWORD) {
        if (!isMissing) writer.write(token, literal);
    });
    if (isSound) text += written;
    return isSound;
}

// Inserts a number's digits into a picture. Where there is no digit, a "0" becomes 0, and a "#" becomes a
// blank.
std::u16string merged(TextView picture, TextView digits, TextView separator, bool hasExponent) {
    std::u16string text;
    bool hasDigit = false;
    std::size_t next = 0;
    for (const char16_t position : picture) {
        // Stops, because no text can be that long.
        if (text.size() > std::size_t{maxTextLength}) break;
        if (position == u',') {
            if (hasDigit && !hasExponent) text += separator;
            continue;
        }
        const char16_t digit = next < digits.size() ? digits[next++] : u' ';
        const bool isZero = digit == u' ' && position == u'0';
        text += isZero ? u'0' : digit;
        hasDigit = hasDigit || isZero || digit != u' ';
    }
    return text;
}

// Returns `count` more digit positions to put before a number picture such as "#,##0". Their separators are
// as far apart as in the picture.
std::u16string positionsInFront(TextView picture, std::size_t count) {
    std::u16string positions;
    const std::size_t leading = picture.find(u',');
    const std::size_t next = std::min(picture.find(u',', leading + 1), picture.size());
    const std::size_t group = leading == TextView::npos ? 0 : next - leading - 1;
    std::size_t placed = std::min(leading, group);
    for (; count > 0; --count, ++placed) {
        if (group > 0 && placed % group == 0) positions += u',';
        positions += u'#';
    }
    std::ranges::reverse(positions);
    return positions;
}

}  // namespace

LONG decimalsOfPicture(TextView picture) {
    const std::size_t point = picture.find(u'.');
    return point == TextView::npos ? 0 : static_cast<LONG>(picture.size() - point - 1);
}

bool formatDatePicture(LONG day, TextView picture, CString& text) {
    return writePicture(day, 0, picture, true, false, {}, {}, text);
}

bool formatTimePicture(LONG seconds, TextView picture, TextView am, TextView pm, CString& text) {
    return writePicture(0, seconds, picture, false, true, am, pm, text);
}

bool formatDateTimePicture(LONG day, LONG seconds, TextView picture, TextView am, TextView pm,
                           CString& text) {
    return writePicture(day, seconds, picture, true, true, am, pm, text);
}

bool applyNumberPicture(TextView picture, TextView thousandsSeparator, TextView decimalSeparator,
                        CString& number) {
    const std::size_t point = std::min(picture.find(u'.'), picture.size());
    const TextView wholePicture = picture.substr(0, point);
    const TextView fractionPicture = picture.substr(std::min(point + 1, picture.size()));
    const auto isPosition = [](char16_t c) { return c == u'#' || c == u'0'; };
    const bool hasPosition = std::ranges::any_of(picture, isPosition);
    const bool soundWhole =
        std::ranges::all_of(wholePicture, [&](char16_t c) { return isPosition(c) || c == u','; }) &&
        !wholePicture.starts_with(u',') && wholePicture.find(u",,") == TextView::npos;
    if (!hasPosition || !soundWhole || !std::ranges::all_of(fractionPicture, isPosition)) return false;

    const TextView text = number;
    const std::size_t exponentStart = std::min(text.find(u'e'), text.size());
    const TextView mantissa = text.substr(0, exponentStart);
    const TextView exponent = text.substr(exponentStart);
    const std::size_t numberPoint = std::min(mantissa.find(u'.'), mantissa.size());
    std::u16string whole(mantissa.substr(0, numberPoint));
    std::u16string fraction(mantissa.substr(std::min(numberPoint + 1, mantissa.size())));
    fraction.resize(fractionPicture.size(), u' ');

    const auto count = static_cast<std::size_t>(std::ranges::count_if(wholePicture, isPosition));
    if (count > whole.size()) whole.insert(0, count - whole.size(), u' ');
    std::u16string positions = positionsInFront(wholePicture, whole.size() - count);
    positions += wholePicture;
    std::u16string result = merged(positions, whole, thousandsSeparator, !exponent.empty());
    if (!fraction.empty())
        result.append(decimalSeparator).append(merged(fractionPicture, fraction, {}, false));
    if (!exponent.empty()) {
        result.erase(result.find_last_not_of(u' ') + 1);
        result += exponent;
    }
    number = TextView(result);
    return true;
}

DWORD maxPictureLength(TextView picture, DWORD maxHalfOfDayLength, bool allowsDates, bool allowsTimes) {
    constexpr DWORD unknown = 65534;
    DWORD length = 0;
    const bool isSound =
        forEachToken(picture, allowsDates, allowsTimes, [&](Picture token, TextView literal, DWORD longest) {
            length +=
                token == Picture::halfDay ? maxHalfOfDayLength : longest + static_cast<DWORD>(literal.size());
        });
    return isSound ? length : unknown;
}

}  // namespace varnock
