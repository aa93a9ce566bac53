// Conversion between numbers and text, independent of locales: callers choose the separators.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Format whole numbers. With a width, the text is right-aligned and filled with zeros or blanks. False if the
// width is negative, or above 7 for 16-bit and 15 for 32-bit numbers.
bool formatUShort(CString& text, WORD value, bool zeroFill = false, int width = 0);
bool formatShort(CString& text, std::int16_t value, bool zeroFill = false, int width = 0);
bool formatULong(CString& text, DWORD value, bool zeroFill = false, int width = 0);
bool formatLong(CString& text, LONG value, bool zeroFill = false, int width = 0);

// A text in a fixed buffer, for callers that format many numbers.
class NumberText {
public:
    TextView view() const noexcept { return {text_, length_}; }
    void clear() noexcept { length_ = 0; }
    // Ignores characters that don't fit; no number is that long.
    void append(char16_t character) noexcept {
        if (length_ < capacity) text_[length_++] = character;
    }

private:
    static constexpr std::size_t capacity = 480;

    std::size_t length_ = 0;
    char16_t text_[capacity];
};

// Formats the absolute value, and returns the sign in `negative`. Writes at most 15 significant digits,
// followed by zeros, and rounds halves up. Unless `scaled` is set, `value` is 100 times the number to format.
// False for infinities and values that aren't numbers.
bool doubleToDigits(NumberText& text, double value, bool& negative, int decimals, bool scaled);
bool doubleToDigits(CString& text, double value, bool& negative, int decimals, bool scaled);
// Formats the absolute value with one digit, the point, `decimals` digits and an exponent of at least three
// digits: "1.23e+004". Writes infinities as "inf".
bool doubleToExponent(CString& text, double value, bool& negative, int decimals, bool scaled);

// Formats like "%.*f" if `fixed`, else like "%.*g" with an exponent of three digits, with the given decimal
// separator.
CString formatNumber(double value, int precision, char16_t decimalSeparator, bool fixed);
// Formats with up to six decimals, without zeros at the end.
CString formatShortDecimal(double value);
// Like `formatNumber`, with the separator of the system's locale.
CString formatNumberLocale(double value, int precision, bool fixed);

// Parses a number after leading blanks: an optional "-", then digits with at most one separator. `valid` is
// false if there is no digit or if other characters follow; the value is then that of the part before them.
double parseNumber(TextView text, char16_t decimalSeparator, bool& valid);
inline double parseNumberWithDot(TextView text, bool& valid) {
    return parseNumber(text, u'.', valid);
}

// Returns the whole number at the beginning of the text, after blanks and a sign, or 0.
LONG parseInteger(TextView text) noexcept;

}  // namespace varnock
