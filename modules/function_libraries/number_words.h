// Numbers in words, as cheques and contracts have them.
#pragma once

#include <string>

// How decimals are written.
enum class NumberForm : int {
    fraction = 0,         // "twelve and 50/100"
    spoken = 1,           // "twelve point five zero"
    capitalFraction = 2,  // "Twelve and 50/100"
};

struct LanguageWords {
    // Returns the words for at most 21 digits, which have no sign or leading zeros.
    std::u16string (*wholeNumber)(const std::string& digits);
    const char16_t* minus;
    const char16_t* fractionLink;
    const char16_t* point;
};

extern const LanguageWords englishWords;
extern const LanguageWords germanWords;

// Returns the number in words, rounded to `decimals`, with halves away from zero. Empty for infinite numbers
// and those with more than 21 digits before the decimal point.
std::u16string numberInWords(double number, int decimals, NumberForm form, const LanguageWords& language);
