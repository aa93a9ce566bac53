// The number words of English and German.
#include <algorithm>

#include "number_words.h"

namespace {

// Calls `say` for each group of three digits that aren't all 0, with the number of groups that follow.
template <class Say>
void forEachThree(const std::string& digits, Say&& say) {
    for (std::size_t start = 0; start < digits.size();) {
        const std::size_t after = (digits.size() - start - 1) / 3;
        const std::size_t length = digits.size() - start - 3 * after;
        if (const int value = std::stoi(digits.substr(start, length))) say(value, after);
        start += length;
    }
}

constexpr const char16_t* englishSmall[] = {u"zero",    u"one",     u"two",       u"three",    u"four",
                                            u"five",    u"six",     u"seven",     u"eight",    u"nine",
                                            u"ten",     u"eleven",  u"twelve",    u"thirteen", u"fourteen",
                                            u"fifteen", u"sixteen", u"seventeen", u"eighteen", u"nineteen"};
constexpr const char16_t* englishTens[] = {u"",      u"",      u"twenty",  u"thirty", u"forty",
                                           u"fifty", u"sixty", u"seventy", u"eighty", u"ninety"};
constexpr const char16_t* englishScales[] = {u"",          u" thousand",    u" million",    u" billion",
                                             u" trillion", u" quadrillion", u" quintillion"};

std::u16string englishBelowThousand(int value) {
    std::u16string words;
    if (value >= 100) words = std::u16string(englishSmall[value / 100]) + u" hundred";
    value %= 100;
    if (value == 0) return words;
    if (!words.empty()) words += u' ';
    if (value < 20) return words + englishSmall[value];
    words += englishTens[value / 10];
    return value % 10 ? words + u'-' + englishSmall[value % 10] : words;
}

std::u16string english(const std::string& digits) {
    std::u16string words;
    forEachThree(digits, [&](int value, std::size_t after) {
        if (!words.empty()) words += u' ';
        words += englishBelowThousand(value) + englishScales[after];
    });
    return words.empty() ? englishSmall[0] : words;
}

constexpr const char16_t* germanSmall[] = {u"null",     u"ein",      u"zwei",     u"drei",     u"vier",
                                           u"fünf",     u"sechs",    u"sieben",   u"acht",     u"neun",
                                           u"zehn",     u"elf",      u"zwölf",    u"dreizehn", u"vierzehn",
                                           u"fünfzehn", u"sechzehn", u"siebzehn", u"achtzehn", u"neunzehn"};
constexpr const char16_t* germanTens[] = {u"",        u"",        u"zwanzig", u"dreißig", u"vierzig",
                                          u"fünfzig", u"sechzig", u"siebzig", u"achtzig", u"neunzig"};
constexpr const char16_t* germanScales[] = {u"",        u"",          u"Million", u"Milliarde",
                                            u"Billion", u"Billiarde", u"Trillion"};

// If the number ends in "ein", appends `endingOfOne`: "s" for "eins", nothing for "eintausend", "e" for "eine
// Million".
std::u16string germanBelowThousand(int value, const char16_t* endingOfOne) {
    std::u16string words;
    if (value >= 100) words = std::u16string(germanSmall[value / 100]) + u"hundert";
    value %= 100;
    if (value == 0) return words;
    if (value < 20) return words + germanSmall[value] + (value == 1 ? endingOfOne : u"");
    if (value % 10) words += std::u16string(germanSmall[value % 10]) + u"und";
    return words + germanTens[value / 10];
}

std::u16string german(const std::string& digits) {
    std::u16string words;
    forEachThree(digits, [&](int value, std::size_t after) {
        if (after == 0) {
            words += germanBelowThousand(value, u"s");
        } else if (after == 1) {
            words += germanBelowThousand(value, u"") + u"tausend";
        } else {
            const std::u16string scale = germanScales[after];
            words += germanBelowThousand(value, u"e") + u' ' + scale;
            if (value > 1) words += scale.back() == u'e' ? u"n" : u"en";
            words += u' ';
        }
    });
    if (!words.empty() && words.back() == u' ') words.pop_back();
    return words.empty() ? germanSmall[0] : words;
}

}  // namespace

const LanguageWords englishWords{english, u"minus ", u" and ", u" point"};
const LanguageWords germanWords{german, u"minus ", u" und ", u" Komma"};
