#include "number_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "platform/locale/date_pictures.h"
#include "platform/locale/locale_items.h"

namespace varnock::chart {
namespace {

// Returns the text up to its terminating zero, which may be missing in formats from files.
template <std::size_t size>
TextView textIn(const char16_t (&field)[size]) {
    return {field, std::ranges::find(field, u'\0')};
}

template <std::size_t size>
void putText(char16_t (&field)[size], TextView text) {
    text.copy(field, size - 1);
}

const CString& userItem(DWORD item) {
    return localeItem(userDefaultLocale, item);
}

// Returns the number without its sign.
CString digitsOf(double value, int decimals, bool dropsZeros) {
    char buffer[48];
    const bool isHuge = value >= 1e18;
    decimals = std::clamp(decimals, 0, 15);
    // Rounds halves up, as fields do, even if the nearest double is a little less than a half. Beyond 15
    // digits, this correction itself would be visible.
    if (value * std::pow(10, decimals) < 1e15) value *= 1 + 2 * std::numeric_limits<double>::epsilon();
    const char* end =
        isHuge ? std::to_chars(buffer, std::end(buffer), value, std::chars_format::general, 4).ptr
               : std::to_chars(buffer, std::end(buffer), value, std::chars_format::fixed, decimals).ptr;
    std::string_view digits(buffer, end);
    const std::size_t point = std::min(digits.find('.'), digits.size());
    while (dropsZeros && !isHuge && digits.size() > point && (digits.back() == '0' || digits.back() == '.'))
        digits.remove_suffix(1);

    CString text;
    for (std::size_t i = 0; i < digits.size(); ++i) {
        if (!isHuge && i > 0 && i < point && (point - i) % 3 == 0)
            text += userItem(locale_item::thousandSymbol);
        i == point ? text += userItem(locale_item::decimalSymbol) : text += char16_t(digits[i]);
    }
    return text;
}

}  // namespace

NumberFormat defaultNumberFormat() {
    NumberFormat format;
    putText(format.currencySymbol, userItem(locale_item::currencySymbol));
    putText(format.datePattern, userItem(locale_item::shortDatePicture));
    format.scaleDivisor = 1;
    return format;
}

CString numberText(double value, const NumberFormat& format, int generalDecimals) {
    if (format.kind == FormatKind::date) {
        CString text;
        if (const auto moment = fieldsFromDate(value))
            formatDatePicture(text, userDefaultLocale, *moment, textIn(format.datePattern));
        return text;
    }
    if (format.scaleDivisor >= 1) value /= format.scaleDivisor;
    if (format.kind == FormatKind::percent) value *= 100;

    const double amount = std::abs(value);
    int decimals = format.kind == FormatKind::currency ? format.currencyDecimals : format.decimals;
    const bool isGeneral = format.kind < FormatKind::number;
    if (isGeneral)
        decimals = generalDecimals >= 0 ? generalDecimals
                   : amount > 0         ? 3 - int(std::floor(std::log10(amount)))
                                        : 0;

    CString text = digitsOf(amount, decimals, isGeneral && generalDecimals < 0);
    const bool isNegative = value < 0 && text.findOneOf(u"123456789") >= 0;
    if (amount > 0) text += textIn(format.scaleSuffix);
    if (format.kind == FormatKind::percent) text += u'%';
    if (format.kind == FormatKind::currency) {
        const TextView symbol = textIn(format.currencySymbol);
        const CString& pattern = userItem(locale_item::positiveMoneyPattern);
        const TextView blank = pattern == u"2" || pattern == u"3" ? u" " : u"";
        text = pattern == u"1" || pattern == u"3" ? text + blank + symbol : CString(symbol) + blank + text;
    }
    return isNegative ? u"-" + text : text;
}

CString shareText(double share) {
    return numberText(share, {.kind = FormatKind::percent, .decimals = share > 0 && share < 0.0095});
}

}  // namespace varnock::chart
