// Numbers and dates of automation values as texts of one locale, in both directions.
#pragma once

#include <unicode/smpdtfmt.h>

#include <memory>
#include <optional>
#include <vector>

#include "platform/com/exact_number.h"

namespace varnock {

class NumberTexts {
public:
    explicit NumberTexts(const icu::Locale& locale);

    // Without an exponent, and with one for numbers that would need many zeros.
    CString plainText(const DigitRun& number) const;
    CString shortText(const DigitRun& number) const;
    // A sign, groups of digits, a fraction and an exponent are understood.
    std::optional<DigitRun> parse(TextView text) const;

private:
    char16_t decimalPoint_ = u'.';
    char16_t groupSeparator_ = u',';
};

class DateTexts {
public:
    explicit DateTexts(const icu::Locale& locale);

    // The short date, the time of day or both: midnight shows no time, day zero no date. None for a date
    // outside the years that automation dates cover.
    std::optional<CString> text(DATE date) const;
    std::optional<DATE> parse(TextView text) const;

private:
    using Format = std::unique_ptr<const icu::SimpleDateFormat>;
    Format date_;
    Format time_;
    // What is understood, tried in this order.
    std::vector<Format> readableDates_;
    std::vector<Format> readableTimes_;
};

}  // namespace varnock
