#include "number_words.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdlib>

namespace {

constexpr std::size_t maxDigits = 21;

struct Digits {
    std::string whole;
    std::string fraction;
};

// Rounds by the 15 digits of a binary number that are certain, so that 2.675 becomes 2.68.
Digits roundedDigits(double number, int decimals) {
    char text[64] = {};
    std::to_chars(text, text + sizeof text - 1, std::fabs(number), std::chars_format::scientific, 14);
    std::string digits = std::string(1, text[0]) + std::string(text + 2, 14);
    int point = static_cast<int>(std::strtol(text + 17, nullptr, 10)) + 1;
    // Adds another zero in front, which takes a carry.
    const int zeros = std::max(1 - point, 0) + 1;
    digits.insert(0, static_cast<std::size_t>(zeros), '0');
    point += zeros;

    const auto kept = static_cast<std::size_t>(point + decimals);
    const bool roundsUp = kept < digits.size() && digits[kept] >= '5';
    digits.resize(kept, '0');
    if (roundsUp) {
        std::size_t last = kept - 1;
        for (; digits[last] == '9'; --last) digits[last] = '0';
        ++digits[last];
    }
    Digits result{digits.substr(0, static_cast<std::size_t>(point)),
                  digits.substr(static_cast<std::size_t>(point))};
    result.whole.erase(0, std::min(result.whole.find_first_not_of('0'), result.whole.size() - 1));
    return result;
}

std::u16string widened(const std::string& digits) {
    return {digits.begin(), digits.end()};
}

}  // namespace

std::u16string numberInWords(double number, int decimals, NumberForm form, const LanguageWords& language) {
    if (!std::isfinite(number) || decimals < 0 || std::fabs(number) >= 1e21) return {};
    const Digits digits = roundedDigits(number, decimals);
    if (digits.whole.size() > maxDigits) return {};
    const auto isZero = [](const std::string& text) { return text.find_first_not_of('0') == text.npos; };

    std::u16string words;
    if (number < 0 && !(isZero(digits.whole) && isZero(digits.fraction))) words += language.minus;
    words += language.wholeNumber(digits.whole);
    if (!digits.fraction.empty() && form == NumberForm::spoken) {
        words += language.point;
        for (const char digit : digits.fraction) words += u' ' + language.wholeNumber(std::string(1, digit));
    } else if (!digits.fraction.empty()) {
        words += language.fractionLink + widened(digits.fraction) + u"/1";
        words.append(digits.fraction.size(), u'0');
    }
    // The first letters of all number words are in ASCII.
    if (form == NumberForm::capitalFraction) words[0] = static_cast<char16_t>(words[0] - u'a' + u'A');
    return words;
}
