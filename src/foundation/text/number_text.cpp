#include "foundation/text/number_text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>
#include <string>

#include "platform/base/exact_number.h"
#include "platform/locale/locale_items.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

constexpr int maxDecimals = 100;
constexpr double maxQuickNumber = 1e15;
constexpr int quickDecimals = 15;
constexpr double powersOfTen[] = {1e0,  1e1,  1e2,  1e3,  1e4,  1e5,  1e6,  1e7,  1e8,  1e9,  1e10, 1e11,
                                  1e12, 1e13, 1e14, 1e15, 1e16, 1e17, 1e18, 1e19, 1e20, 1e21, 1e22};

// The digits of a number that isn't negative, followed by endless zeros.
struct Digits : DigitRun {
    explicit Digits(double value) : DigitRun(fromDouble(value, std::numeric_limits<double>::max_digits10)) {}

    // The number of digits before the decimal point.
    int point() const { return count + exponent; }
    char16_t operator[](int digit) const {
        return digit >= 0 && digit < count ? static_cast<char16_t>(digits[digit]) : u'0';
    }
};

// Returns the rounded digits as a whole number, which is quick and possible for most values. None if there
// are too many digits, or if the value is too close to a half to be rounded safely.
std::optional<std::uint64_t> quickDigits(double value, int decimals) {
    if (decimals > quickDecimals) return std::nullopt;
    const double moved = value * powersOfTen[decimals];
    if (!(moved < maxQuickNumber)) return std::nullopt;
    const double whole = std::floor(moved);
    const double rest = moved - whole;
    if (std::fabs(rest - 0.5) <= moved * std::numeric_limits<double>::epsilon()) return std::nullopt;
    // Returns none for values that round to 0: unless they are exactly 0, the caller writes them without
    // decimals.
    if (whole == 0 && rest < 0.5) return std::nullopt;
    return static_cast<std::uint64_t>(whole) + (rest > 0.5 ? 1 : 0);
}

void appendQuick(NumberText& text, std::uint64_t digits, int decimals) {
    char room[24];
    char* first = std::end(room);
    for (int written = 0; digits > 0 || written <= decimals; ++written, digits /= 10) {
        if (written == decimals && decimals > 0) *--first = '.';
        *--first = static_cast<char>('0' + digits % 10);
    }
    for (; first < std::end(room); ++first) text.append(static_cast<char16_t>(*first));
}

template <class T>
bool formatWhole(CString& text, T value, bool zeroFill, int width, int widest) {
    if (width < 0 || width > widest) {
        text.clear();
        return false;
    }
    char digits[16] = {};
    const char* const end = std::to_chars(digits, std::end(digits), value).ptr;
    const char* first = digits;
    char16_t result[16];
    char16_t* next = result;
    int fill = width - static_cast<int>(end - first);
    if (zeroFill && *first == '-') *next++ = static_cast<char16_t>(*first++);
    for (; fill > 0; --fill) *next++ = zeroFill ? u'0' : u' ';
    next = std::copy(first, end, next);
    text = TextView(result, static_cast<std::size_t>(next - result));
    return true;
}

constexpr int widestShort = 7;
constexpr int widestLong = 15;

double engineValue(double value, bool scaled) {
    return scaled ? value : value * 0.01;
}

// "e+05" becomes "e+005".
void widenExponent(std::string& text) {
    const std::size_t e = text.find('e');
    if (e != std::string::npos && text.size() - e == 4) text.insert(e + 2, 1, '0');
}

}  // namespace

bool formatUShort(CString& text, WORD value, bool zeroFill, int width) {
    return formatWhole(text, value, zeroFill, width, widestShort);
}
bool formatShort(CString& text, std::int16_t value, bool zeroFill, int width) {
    return formatWhole(text, value, zeroFill, width, widestShort);
}
bool formatULong(CString& text, DWORD value, bool zeroFill, int width) {
    return formatWhole(text, value, zeroFill, width, widestLong);
}
bool formatLong(CString& text, LONG value, bool zeroFill, int width) {
    return formatWhole(text, value, zeroFill, width, widestLong);
}

bool doubleToDigits(NumberText& text, double value, bool& negative, int decimals, bool scaled) {
    text.clear();
    value = engineValue(value, scaled);
    negative = value < 0;
    if (!std::isfinite(value)) return false;
    decimals = std::clamp(decimals, 0, maxDecimals);
    if (const auto quick = quickDigits(std::fabs(value), decimals)) {
        appendQuick(text, *quick, decimals);
        return true;
    }
    Digits digits(std::fabs(value));
    digits.round(digits.point() + decimals);
    digits.round(exactDigits);
    if (digits.point() <= 0) text.append(u'0');
    for (int digit = 0; digit < digits.point(); ++digit) text.append(digits[digit]);
    // Writes a value that is too small for the decimals as a plain zero.
    if (decimals == 0 || (value != 0 && digits.count == 0)) return true;
    text.append(u'.');
    for (int digit = digits.point(); digit < digits.point() + decimals; ++digit) text.append(digits[digit]);
    return true;
}

bool doubleToDigits(CString& text, double value, bool& negative, int decimals, bool scaled) {
    NumberText digits;
    const bool done = doubleToDigits(digits, value, negative, decimals, scaled);
    text = digits.view();
    return done;
}

bool doubleToExponent(CString& text, double value, bool& negative, int decimals, bool scaled) {
    value = engineValue(value, scaled);
    negative = value < 0;
    if (!std::isfinite(value)) {
        text = std::isnan(value) ? u"nan" : u"inf";
        return true;
    }
    decimals = std::clamp(decimals, 0, maxDecimals);
    Digits digits(std::fabs(value));
    digits.round(decimals + 1);
    digits.round(exactDigits);
    NumberText result;
    result.append(digits[0]);
    if (decimals > 0) result.append(u'.');
    for (int digit = 1; digit <= decimals; ++digit) result.append(digits[digit]);
    const int exponent = value == 0 ? 0 : digits.point() - 1;
    result.append(u'e');
    result.append(exponent < 0 ? u'-' : u'+');
    for (const int unit : {100, 10, 1}) {
        result.append(static_cast<char16_t>(u'0' + std::abs(exponent) / unit % 10));
    }
    text = result.view();
    return true;
}

CString formatNumber(double value, int precision, char16_t decimalSeparator, bool fixed) {
    constexpr int withoutPrecision = 6;
    constexpr int maxIntegerDigits = 310;
    precision = precision < 0 ? withoutPrecision : std::min(precision, maxDecimals);
    std::string text(static_cast<std::size_t>(maxIntegerDigits + precision + 8), '\0');
    const auto form = fixed ? std::chars_format::fixed : std::chars_format::general;
    text.resize(static_cast<std::size_t>(
        std::to_chars(text.data(), text.data() + text.size(), value, form, precision).ptr - text.data()));
    widenExponent(text);
    std::u16string wide(text.begin(), text.end());
    if (const std::size_t point = wide.find(u'.'); point != std::u16string::npos)
        wide[point] = decimalSeparator;
    return CString(wide);
}

CString formatNumberLocale(double value, int precision, bool fixed) {
    const CString& separator = localeItem(systemDefaultLocale, locale_item::decimalSymbol);
    return formatNumber(value, precision, separator.empty() ? u'.' : separator[0], fixed);
}

CString formatShortDecimal(double value) {
    const CString text = formatNumber(value, 6, u'.', true);
    TextView number = text;
    if (number.find(u'.') == number.npos) return text;
    number = number.substr(0, number.find_last_not_of(u'0') + 1);
    return number.ends_with(u'.') ? number.substr(0, number.size() - 1) : number;
}

double parseNumber(TextView text, char16_t decimalSeparator, bool& valid) {
    constexpr std::uint64_t maxExact = std::uint64_t{1} << 53;
    std::uint64_t digits = 0;
    int exponent = 0;
    bool negative = false, hasDigits = false, inDecimals = false;
    std::size_t at = countLeadingSpaces(text);
    if (at < text.size() && text[at] == u'-') {
        negative = true;
        ++at;
    }
    for (; at < text.size(); ++at) {
        if (isAsciiDigit(text[at])) {
            hasDigits = true;
            const bool hasRoom = digits < std::numeric_limits<std::uint64_t>::max() / 10 - 1;
            if (hasRoom) digits = digits * 10 + (text[at] - u'0');
            exponent += (hasRoom ? 0 : 1) - (inDecimals ? 1 : 0);
        } else if (text[at] == decimalSeparator && !inDecimals) {
            inDecimals = true;
        } else {
            break;
        }
    }
    valid = hasDigits && at == text.size();

    double value = static_cast<double>(digits);
    if (digits != 0 && exponent != 0) {
        const bool isExact = digits <= maxExact && exponent < 0 && -exponent < 23;
        if (isExact) {
            value /= powersOfTen[-exponent];
        } else {
            char number[48];
            const int length =
                std::snprintf(number, sizeof number, "%llue%lld", static_cast<unsigned long long>(digits),
                              static_cast<long long>(exponent));
            if (std::from_chars(number, number + length, value).ec != std::errc()) {
                value = exponent > 0 ? std::numeric_limits<double>::infinity() : 0;
            }
        }
    }
    return negative ? -value : value;
}

LONG parseInteger(TextView text) noexcept {
    constexpr std::size_t longest = 19;
    text = text.substr(0, longest);
    std::size_t at = 0;
    while (at < text.size() && (isBlankChar(text[at]) || (text[at] >= u'\t' && text[at] <= u'\r'))) ++at;
    const bool negative = at < text.size() && text[at] == u'-';
    if (at < text.size() && (text[at] == u'-' || text[at] == u'+')) ++at;
    std::int64_t value = 0;
    for (; at < text.size() && isAsciiDigit(text[at]); ++at) {
        value = std::min(value, std::int64_t{1} << 40) * 10 + (text[at] - u'0');
    }
    constexpr std::int64_t least = std::numeric_limits<LONG>::min(),
                           greatest = std::numeric_limits<LONG>::max();
    return static_cast<LONG>(std::clamp(negative ? -value : value, least, greatest));
}

}  // namespace varnock
