// The locales of numbers, money, dates and sorting, which people can choose separately from their language.
#pragma once

#include <unicode/locid.h>

namespace varnock {

class LocaleParts {
public:
    explicit LocaleParts(icu::Locale all);
    // Returns the locales that the host has set for its process, or else those of the environment.
    static LocaleParts ofProcess();

    icu::Locale language;
    icu::Locale numbers;
    icu::Locale money;
    icu::Locale dates;
    icu::Locale order;

private:
    LocaleParts() = default;
    // Selects Latin digits and their separators, because this library writes Latin digits in all locales.
    void chooseDigits();
};

}  // namespace varnock
