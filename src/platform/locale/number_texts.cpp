/*
 * Converts between digit runs and texts with a locale's separators. A run stands for its digits,
 * read as a whole number, times ten to the power of `exponent`: 125 with exponent -2 is 1.25.
 * `shortText` uses `plainText` for ordinary numbers and for the mantissa of very large or small
 * ones; `parse` goes the other way.
 */
#include "platform/locale/number_texts.h"

#include <unicode/dcfmtsym.h>

#include <algorithm>
#include <cstdlib>

#include "platform/text/characters.h"
#include "platform/text/needed_memory.h"

namespace varnock {

NumberTexts::NumberTexts(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::DecimalFormatSymbols symbols(locale, status);
    // Throws before the separators are set, so that none are kept from symbols that ICU had no
    // memory to load.
    requireMemory(status);
    decimalPoint_ = symbols.getConstSymbol(icu::DecimalFormatSymbols::kDecimalSeparatorSymbol)[0];
    groupSeparator_ = symbols.getConstSymbol(icu::DecimalFormatSymbols::kGroupingSeparatorSymbol)[0];
}

CString NumberTexts::plainText(const DigitRun& number) const {
    // A run without digits is zero, and is written without a sign.
    if (!number.count) return u"0";
    // How many of the digits stand before the decimal point.
    const int whole = number.count + number.exponent;
    const auto digit = [&](int position) {
        return position >= 0 && position < number.count ? static_cast<char16_t>(number.digits[position])
                                                        : u'0';
    };
    CString text(number.negative ? u"-" : u"");
    // Starts below zero if no digit stands before the point, to write a single "0". Digit 5 with
    // exponent -2 has `whole` -1 and gives "0.05"; with exponent 2 it has `whole` 3 and gives
    // "500".
    for (int position = std::min(whole - 1, 0); position < whole; ++position) text += digit(position);
    if (whole < number.count) text += decimalPoint_;
    for (int position = whole; position < number.count; ++position) text += digit(position);
    return text;
}

CString NumberTexts::shortText(const DigitRun& number) const {
    constexpr int maxIntegerDigits = 15;
    constexpr int minExponent = -4;
    // The power of ten of the first digit. Digits 125 with exponent -9 give 3 - 9 - 1 = -7, and so
    // "1.25E-07".
    const int exponent = number.count + number.exponent - 1;
    if (!number.count || (exponent < maxIntegerDigits && exponent >= minExponent)) return plainText(number);
    DigitRun mantissa = number;
    // Makes `whole` 1 in `plainText`, which puts the point after the first digit.
    mantissa.exponent = 1 - number.count;
    CString text = plainText(mantissa);
    text += exponent < 0 ? u"E-" : u"E+";
    const int size = std::abs(exponent);
    if (size >= 100) text += static_cast<char16_t>(u'0' + size / 100);
    text += static_cast<char16_t>(u'0' + size / 10 % 10);
    text += static_cast<char16_t>(u'0' + size % 10);
    return text;
}

std::optional<DigitRun> NumberTexts::parse(TextView text) const {
    text = trimmed(text);
    DigitRun run;
    const auto takeSign = [&](bool& negative) {
        if (text.empty() || (text.front() != u'-' && text.front() != u'+')) return;
        negative = text.front() == u'-';
        text.remove_prefix(1);
    };
    takeSign(run.negative);
    text.remove_prefix(countLeadingSpaces(text));
    bool hasDigits = false;
    bool inFraction = false;
    for (; !text.empty(); text.remove_prefix(1)) {
        const char16_t character = text.front();
        if (isAsciiDigit(character)) {
            hasDigits = true;
            run.append(character - u'0');
            // Each digit after the point lowers the exponent by one: "1.25" becomes 125 with
            // exponent -2.
            run.exponent -= inFraction;
        } else if (character == decimalPoint_ && !inFraction) {
            inFraction = true;
        } else if (hasDigits && !inFraction && isTypedFor(character, groupSeparator_)) {
            continue;
        } else {
            break;
        }
    }
    if (!hasDigits) return std::nullopt;
    if (!text.empty() && (text.front() | 0x20) == u'e') {
        text.remove_prefix(1);
        bool negative = false;
        takeSign(negative);
        if (text.empty()) return std::nullopt;
        int exponent = 0;
        for (; !text.empty() && isAsciiDigit(text.front()); text.remove_prefix(1)) {
            // The limit keeps a long row of exponent digits from overflowing `int`.
            exponent = std::min(exponent * 10 + (text.front() - u'0'), 100000);
        }
        // Adds to what the fraction left: "1.5e3" is 15 with exponent -1 + 3 = 2, which is 1500.
        run.exponent += negative ? -exponent : exponent;
    }
    // Whatever is left over makes the whole text invalid, such as a second decimal point.
    if (!text.empty()) return std::nullopt;
    return run;
}

}  // namespace varnock
