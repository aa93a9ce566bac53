// Numbers as short texts of one locale, in both directions.
#pragma once

#include <unicode/locid.h>

#include <optional>

#include "platform/base/exact_number.h"
#include "platform/text/string.h"

namespace varnock {

class NumberTexts {
public:
    explicit NumberTexts(const icu::Locale& locale);

    // Without an exponent; `shortText` has one for numbers that would need many zeros.
    CString plainText(const DigitRun& number) const;
    CString shortText(const DigitRun& number) const;
    // A sign, groups of digits, a fraction and an exponent are understood.
    std::optional<DigitRun> parse(TextView text) const;

private:
    char16_t decimalPoint_ = u'.';
    char16_t groupSeparator_ = u',';
};

}  // namespace varnock
