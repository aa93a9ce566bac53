// Formatting and parsing of numbers as short texts of one locale.
#pragma once

#include <unicode/locid.h>

#include <optional>

#include "platform/base/exact_number.h"
#include "platform/text/string.h"

namespace varnock {

class NumberTexts {
public:
    explicit NumberTexts(const icu::Locale& locale);

    // Writes all digits. Only `shortText` uses an exponent, for numbers that would need many zeros.
    CString plainText(const DigitRun& number) const;
    CString shortText(const DigitRun& number) const;
    // Accepts a sign, groups of digits, a fraction and an exponent. Returns none for any other text.
    std::optional<DigitRun> parse(TextView text) const;

private:
    char16_t decimalPoint_ = u'.';
    char16_t groupSeparator_ = u',';
};

}  // namespace varnock
