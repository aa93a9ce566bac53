// People choose the region of numbers, amounts, dates and the order of texts apart from their language.
#pragma once

#include <unicode/locid.h>

namespace varnock {

class LocaleParts {
public:
    explicit LocaleParts(icu::Locale all);
    // What the host has set for its process, or else the environment.
    static LocaleParts ofProcess();

    icu::Locale language;
    icu::Locale numbers;
    icu::Locale money;
    icu::Locale dates;
    icu::Locale order;

private:
    LocaleParts() = default;
    // Numbers are written with Latin digits everywhere, and take the signs that go with these.
    void chooseDigits();
};

}  // namespace varnock
