// Numbers to text and back, the same in every locale; separators are the caller's.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Whole numbers. With a width the text is right-aligned in it, behind zeros or blanks; false when the width
// is more than such numbers ever take.
bool formatUShort(CString& text, WORD value, bool zeroFill = false, int width = 0);
bool formatShort(CString& text, std::int16_t value, bool zeroFill = false, int width = 0);
bool formatULong(CString& text, DWORD value, bool zeroFill = false, int width = 0);
bool formatLong(CString& text, LONG value, bool zeroFill = false, int width = 0);

// Text in room of its own, for those who write many numbers.
class NumberText {
public:
    TextView view() const noexcept { return {text_, length_}; }
    void clear() noexcept { length_ = 0; }
    // What doesn't fit is left out; no number that is written here gets so long.
    void append(char16_t character) noexcept {
        if (length_ < capacity) text_[length_++] = character;
    }

private:
    static constexpr std::size_t capacity = 480;

    std::size_t length_ = 0;
    char16_t text_[capacity];
};

// At most 15 significant digits, with zeros behind them; halves are rounded up. The sign comes apart from the
// text. Without `scaled` the value is an engine number, which holds its value times 100. False for a value
// that is no number or infinite.
bool doubleToDigits(NumberText& text, double value, bool& negative, int decimals, bool scaled);
bool doubleToDigits(CString& text, double value, bool& negative, int decimals, bool scaled);
// One digit, the point, `decimals` digits and an exponent of at least three digits: "1.23e+004". Infinities
// come as "inf".
bool doubleToExponent(CString& text, double value, bool& negative, int decimals, bool scaled);

// "%.*f" when fixed, else "%.*g" with an exponent of three digits, with the given decimal separator.
CString formatNumber(double value, int precision, char16_t decimalSeparator, bool fixed);
// Six decimals, less the zeros at their end.
CString formatShortDecimal(double value);
// Like `formatNumber`, with the separator of the system's locale.
CString formatNumberLocale(double value, int precision, bool fixed);

// Leading blanks, one "-", digits with at most one separator. Valid when the text holds a digit and nothing
// else stands in it; otherwise the value is that of the part that could be read.
double parseNumber(TextView text, char16_t decimalSeparator, bool& valid);
inline double parseNumberWithDot(TextView text, bool& valid) {
    return parseNumber(text, u'.', valid);
}

// The whole number that the text begins with, after blanks and a sign; 0 for none.
LONG parseInteger(TextView text) noexcept;

}  // namespace varnock
