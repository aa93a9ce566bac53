#include "workbook_format/value_formats.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "platform/base/exact_number.h"
#include "platform/text/string.h"

namespace varnock::kit {

namespace {

// Escapes the characters of the report's text, which could otherwise be codes of the format. Only the
// character `code` remains a code.
std::u16string literalIn(ExportText text, char16_t code = 0) {
    std::u16string escaped;
    for (const char16_t unit : TextView(text ? text : u"").substr(0, 20)) {
        if (unit != code) escaped += u'\\';
        escaped += unit;
    }
    return escaped;
}

enum CurrencySymbolType { noSymbol, fixedSymbol };

constexpr TextView noOwnZero = u"<Default Format>";

std::u16string withSymbol(const std::u16string& number, const ExportNumberFormatRecord& format) {
    if (format.currencySymbolType == noSymbol) return number;
    const std::u16string symbol = literalIn(format.currencySymbol, isPercentage(format) ? u'%' : u'\0');
    const bool isLeading = format.currencyPosition <= 1;
    if (!isLeading) return number + symbol;
    // A fixed symbol is at the left edge, and blanks fill the cell up to the number.
    return symbol + (format.currencySymbolType == fixedSymbol ? u"* " : u"") + number;
}

std::u16string withSign(const std::u16string& number, const ExportNumberFormatRecord& format) {
    enum { notNegative, leadingMinus, trailingMinus, bracketed };
    switch (format.negativeType) {
        case notNegative:
            return number;
        case trailingMinus:
            return number + u"\\-";
        case bracketed:
            return u"\\(" + number + u"\\)";
        default:
            return u"\\-" + number;
    }
}

std::u16string dateFormatOf(const ExportDateFormatRecord& format, const DateForm& form) {
    constexpr std::uint16_t ownForm = 2;
    if (form.hasOtherYears && format.systemDefaultType != ownForm) return u"yyyy\\-mm\\-dd";
    const auto choose = [](std::initializer_list<TextView> choices, std::size_t index) {
        return index < choices.size() ? choices.begin()[index] : TextView();
    };
    const TextView year = choose({u"yy", u"yyyy"}, format.yearType);
    const TextView month = choose({u"m", u"mm", u"mmm", u"mmmm"}, format.monthType);
    const TextView day = choose({u"d", u"dd"}, format.dayType);
    const std::array<TextView, 3> orders[] = {{year, month, day}, {day, month, year}, {month, day, year}};
    const ExportText separatorsBehind[] = {format.firstSeparator, format.secondSeparator, nullptr};
    const TextView weekday = choose({u"ddd", u"dddd"}, format.leadingDayType);
    std::u16string picture(form.endsWithWeekday ? TextView() : weekday);
    ExportText separator = format.leadingDaySeparator;
    for (std::size_t i = 0; i < 3; ++i) {
        const TextView part = orders[format.order % 3][i];
        if (part.empty()) continue;
        if (!picture.empty()) picture += literalIn(separator);
        // Inserts an empty text between a weekday and a day, because a spreadsheet would read "ddd" and "d"
        // together as a longer weekday.
        if (picture.ends_with(part.front())) picture += u"\"\"";
        picture += part;
        separator = separatorsBehind[i];
    }
    if (form.endsWithWeekday) return (picture + literalIn(format.leadingDaySeparator)).append(weekday);
    return picture.ends_with(u'm') ? picture : picture + literalIn(form.end.c_str());
}

std::u16string timeFormatOf(const ExportTimeFormatRecord& format) {
    constexpr std::uint16_t twelveHours = 0;
    constexpr std::uint16_t withLeadingZero = 0, leftOut = 2;
    std::u16string picture;
    const auto add = [&picture](std::uint16_t type, TextView part) {
        if (type != leftOut) picture.append(picture.empty() ? u"" : u":").append(part);
    };
    add(format.hourType, format.hourType == withLeadingZero ? u"hh" : u"h");
    add(format.minuteType, u"mm");
    add(format.secondType, u"ss");
    return picture + (format.timeBase == twelveHours ? u" AM/PM" : u"");
}

}  // namespace

bool isPercentage(const ExportNumberFormatRecord& format) {
    // Many languages have a blank before the sign.
    constexpr TextView signs[] = {u"%", u" %", u"\u00A0%", u"\u202F%"};
    return format.currencySymbolType != noSymbol && format.currencySymbol &&
           std::ranges::find(signs, TextView(format.currencySymbol)) != std::end(signs);
}

double roundedForSheet(double number, const ExportNumberFormatRecord& format) {
    constexpr int lastFromFiveDecimals = 12;
    const int decimals = format.rounding <= lastFromFiveDecimals ? 6 - format.rounding : format.rounding - 7;
    if (decimals >= 0) return number;
    return withPointMoved(std::round(withPointMoved(number, decimals)), -decimals) + 0.0;
}

std::u16string numberFormatOf(const ExportNumberFormatRecord& format) {
    std::u16string number = format.thousandsSeparators ? u"#,##" : u"";
    number += format.useLeadingZero || format.decimalPlaces == 0 ? u'0' : u'#';
    if (format.decimalPlaces > 0)
        number += u'.' + std::u16string(std::min<std::size_t>(format.decimalPlaces, 10), u'0');

    const std::u16string positive = withSymbol(number, format);
    const bool isSignInside = format.currencyPosition % 2 == 0;
    const std::u16string negative =
        isSignInside ? withSymbol(withSign(number, format), format) : withSign(positive, format);
    // Zero is written like any number unless it has a text of its own.
    const bool hasZero = format.zeroValueString && format.zeroValueString != noOwnZero;
    if (hasZero)
        return positive + u';' + negative + u';' + withSymbol(literalIn(format.zeroValueString), format);
    // Leaves out a format with a minus in front, because spreadsheets add this minus by themselves.
    return negative == u"\\-" + positive ? positive : positive + u';' + negative;
}

TextView NumberFormats::of(const ExportFieldValueRecord& field, const ExportNumberFormatRecord& format) {
    const std::array<std::int32_t, 6> options{format.negativeType,       format.thousandsSeparators,
                                              format.useLeadingZero,     format.decimalPlaces,
                                              format.currencySymbolType, format.currencyPosition};
    const TextView symbol = format.currencySymbol ? format.currencySymbol : u"";
    const TextView zero = format.zeroValueString ? format.zeroValueString : noOwnZero;
    Known& known = known_[&field];
    if (known.text.empty() || options != known.options || symbol != known.currencySymbol ||
        zero != known.zero)
        known = {options, std::u16string(symbol), std::u16string(zero), numberFormatOf(format)};
    return known.text;
}

std::u16string truthFormatOf(const Services& services, const ExportFieldValueRecord& field) {
    const auto wordFor = [&](std::int16_t value) {
        std::u16string word;
        appendShown(word, services.shown(field, &value));
        return literalIn(word.c_str());
    };
    const std::u16string yes = wordFor(1);
    return yes + u';' + yes + u';' + wordFor(0);
}

const DateForm& DateForms::of(const Services& services, const ExportFieldValueRecord& field,
                              std::uint16_t type, const ExportRecordBlock& formats) {
    const ExportDateFormatRecord& format = *formats.date;
    const std::uint16_t order = type == exportDateTime ? formats.dateTime->order : std::uint16_t{0};
    const std::array parts{
        order,          format.systemDefaultType, format.order, format.yearType, format.monthType,
        format.dayType, format.leadingDayType};
    const auto [found, isNew] = known_.try_emplace({&field, parts});
    DateForm& form = found->second;
    if (!isNew) return form;
    // Formats 7 March 1987 without a time. If the text has no "87", its year is that of another calendar.
    constexpr std::int32_t sample[] = {2'446'861, -1};
    constexpr std::uint16_t noYear = 2, noWeekday = 2;
    constexpr TextView digits = u"0123456789";
    std::u16string text;
    appendShown(text, services.shown(field, sample));
    form.hasOtherYears = format.yearType < noYear && text.find(u"87") == text.npos;
    form.endsWithWeekday = format.leadingDayType < noWeekday && text.find_first_of(digits) == 0;
    const std::size_t last = text.find_last_of(digits);
    if (last != text.npos && !form.endsWithWeekday) form.end = text.substr(last + 1);
    return form;
}

std::u16string momentFormatOf(std::uint16_t type, const Moment& moment, const ExportRecordBlock& formats,
                              const DateForm& form) {
    enum { dateThenTime, timeThenDate, dateOnly, timeOnly };
    const std::uint16_t order =
        type == exportDateTime ? formats.dateTime->order : std::uint16_t{dateThenTime};
    const std::u16string date = !moment.day || order == timeOnly ? u"" : dateFormatOf(*formats.date, form);
    const std::u16string time = !moment.seconds || order == dateOnly ? u"" : timeFormatOf(*formats.time);
    const auto& [first, second] = order == timeThenDate ? std::tie(time, date) : std::tie(date, time);

    // Rejects formats in which a spreadsheet would confuse minutes and months: it reads "m" as minutes after
    // hours or before seconds, and as a month elsewhere.
    const bool hasLoneMinutes = time.starts_with(u'm') && time.find(u's') == time.npos;
    const bool hasMonthBesideTime = (first.ends_with(u'h') && second.starts_with(u'm')) ||
                                    (first.ends_with(u'm') && second.starts_with(u's'));
    if (hasLoneMinutes || hasMonthBesideTime) return {};
    if (first.empty() || second.empty()) return first + second;
    return first + literalIn(formats.dateTime->separator) + second;
}

}  // namespace varnock::kit
