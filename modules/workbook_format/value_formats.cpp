#include "workbook_format/value_formats.h"

#include <algorithm>
#include <array>

#include "platform/text/string.h"

namespace varnock::kit {

namespace {

// Letters of the report must not become codes of the format.
std::u16string literalIn(ExportText text) {
    std::u16string escaped;
    for (const char16_t unit : TextView(text ? text : u"").substr(0, 20)) escaped += {u'\\', unit};
    return escaped;
}

std::u16string withSymbol(const std::u16string& number, const ExportNumberFormatRecord& format) {
    enum { noSymbol, fixed };
    if (format.currencySymbolType == noSymbol) return number;
    const std::u16string symbol = literalIn(format.currencySymbol);
    const bool isLeading = format.currencyPosition <= 1;
    if (!isLeading) return number + symbol;
    // A fixed one stands at the left edge, and blanks fill the cell up to the number.
    return symbol + (format.currencySymbolType == fixed ? u"* " : u"") + number;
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

std::u16string dateFormatOf(const ExportDateFormatRecord& format) {
    const auto choose = [](std::initializer_list<TextView> choices, std::size_t index) {
        return index < choices.size() ? choices.begin()[index] : TextView();
    };
    const TextView year = choose({u"yy", u"yyyy"}, format.yearType);
    const TextView month = choose({u"m", u"mm", u"mmm", u"mmmm"}, format.monthType);
    const TextView day = choose({u"d", u"dd"}, format.dayType);
    const std::array<TextView, 3> orders[] = {{year, month, day}, {day, month, year}, {month, day, year}};
    const ExportText separators[] = {nullptr, format.firstSeparator, format.secondSeparator};
    std::u16string picture;
    for (std::size_t i = 0; i < 3; ++i) {
        const TextView part = orders[format.order % 3][i];
        if (!part.empty()) picture.append(picture.empty() ? u"" : literalIn(separators[i])).append(part);
    }
    return picture;
}

std::u16string timeFormatOf(const ExportTimeFormatRecord& format) {
    constexpr std::uint16_t twelveHours = 0;
    constexpr std::uint16_t leftOut = 2;
    return std::u16string(u"h:mm") + (format.secondType == leftOut ? u"" : u":ss") +
           (format.timeBase == twelveHours ? u" AM/PM" : u"");
}

}  // namespace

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
    const bool hasZero = format.zeroValueString && TextView(format.zeroValueString) != u"<Default Format>";
    if (hasZero)
        return positive + u';' + negative + u';' + withSymbol(literalIn(format.zeroValueString), format);
    // Spreadsheets put a minus before all by themselves.
    return negative == u"\\-" + positive ? positive : positive + u';' + negative;
}

std::u16string momentFormatOf(std::uint16_t type, const Moment& moment, const ExportRecordBlock& formats) {
    constexpr std::uint16_t ownForm = 2;
    const bool isDateTime = type == exportDateTime;
    const bool isOwn =
        isDateTime ? !formats.common->useSystemDefaults : formats.date->systemDefaultType == ownForm;
    const std::u16string date = isOwn ? dateFormatOf(*formats.date) : u"yyyy\\-mm\\-dd";
    const std::u16string time = timeFormatOf(*formats.time);
    if (!moment.seconds) return date;
    if (!moment.day) return time;
    if (!isOwn) return date + u' ' + time;
    enum { dateThenTime, timeThenDate, dateOnly, timeOnly };
    switch (formats.dateTime->order) {
        case timeThenDate:
            return time + literalIn(formats.dateTime->separator) + date;
        case dateOnly:
            return date;
        case timeOnly:
            return time;
        default:
            return date + literalIn(formats.dateTime->separator) + time;
    }
}

}  // namespace varnock::kit
