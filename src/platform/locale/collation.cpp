#include "platform/locale/collation.h"

#include <unicode/ucol.h>
#include <unicode/uniset.h>
#include <unicode/usetiter.h>

#include <algorithm>

#include "platform/locale/compare_strings.h"
#include "platform/text/characters.h"
#include "platform/text/needed_memory.h"

namespace varnock {

namespace {

constexpr std::size_t asciiCount = 128;
constexpr bool isPlain(char16_t unit) {
    return unit >= u' ' && unit < 0x7F;
}

// Whether the character is a control character other than a tab or line break. ICU ignores these characters
// when it compares texts, but scanned bar codes may differ only in them.
constexpr bool isControl(char16_t unit) {
    const bool isBlank = (unit >= 9 && unit <= 13) || unit == 0x85;
    return (unit < u' ' || (unit >= 0x7F && unit < 0xA0)) && !isBlank;
}
bool hasControls(TextView text) {
    return std::ranges::any_of(text, isControl);
}

// Compares the control characters of texts that are otherwise equal. Texts without any come first.
int compareControls(TextView a, TextView b) {
    const bool isInA = hasControls(a);
    const bool isInB = hasControls(b);
    return isInA && isInB ? a.compare(b) : isInA - isInB;
}

void appendUnits(TextView text, std::vector<BYTE>& key) {
    for (const char16_t unit : text) {
        for (const int shift : {12, 6, 0}) key.push_back(static_cast<BYTE>((unit >> shift & 0x3F) + 1));
    }
}

std::unique_ptr<icu::Collator> openCollator(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::Collator> collator(icu::Collator::createInstance(locale, status));
    requireMemory(status);
    if (U_FAILURE(status)) return nullptr;
    // Makes punctuation count in all locales, because names may differ only in punctuation.
    collator->setAttribute(UCOL_ALTERNATE_HANDLING, UCOL_NON_IGNORABLE, status);
    collator->setAttribute(UCOL_NUMERIC_COLLATION, UCOL_OFF, status);
    collator->setAttribute(UCOL_NORMALIZATION_MODE, UCOL_ON, status);
    collator->setAttribute(UCOL_STRENGTH, UCOL_TERTIARY, status);
    // Distinguishes hiragana from katakana, which the Japanese order otherwise treats as equal.
    if (collator->equals(u"\u3042", u"\u30A2")) {
        collator->setAttribute(UCOL_STRENGTH, UCOL_QUATERNARY, status);
    }
    return collator;
}

// Whether the locale sorts some groups of letters as one letter, such as "ch". If so, no ASCII text can be
// compared letter by letter.
bool joinsAsciiLetters(const icu::Collator& collator) {
    UErrorCode status = U_ZERO_ERROR;
    // Returns early for locales with the default order, which sorts no groups of letters as one letter. The
    // search below is slow: it would take a third of the time of the first report.
    const std::unique_ptr<icu::UnicodeSet> tailored(collator.getTailoredSet(status));
    if (tailored && U_SUCCESS(status) && tailored->isEmpty()) return false;
    icu::UnicodeSet joined;
    ucol_getContractionsAndExpansions(collator.toUCollator(), joined.toUSet(), nullptr, false, &status);
    if (U_FAILURE(status)) return true;
    icu::UnicodeSetIterator each(joined);
    while (each.next()) {
        const icu::UnicodeString& text = each.getString();
        const char16_t* units = text.getBuffer();
        if (text.length() > 1 && std::all_of(units, units + text.length(), isPlain)) return true;
    }
    return false;
}

constexpr DWORD allFlags = ignoreCase | asInLanguage;

}  // namespace

Collation::Collation(const icu::Locale& locale)
    : collator_(openCollator(locale)),
      hasDotlessI_(std::string_view("tr") == locale.getLanguage() ||
                   std::string_view("az") == locale.getLanguage()) {
    if (collator_ && !joinsAsciiLetters(*collator_)) learnAsciiOrder(locale);
}

void Collation::learnAsciiOrder(const icu::Locale& locale) {
    const std::unique_ptr<icu::Collator> letters = openCollator(locale);
    if (!letters) return;
    letters->setStrength(icu::Collator::PRIMARY);
    using Keys = std::array<std::array<BYTE, 16>, asciiCount>;
    const auto keysOf = [](const icu::Collator& collator) {
        Keys keys{};
        for (char16_t c = u' '; isPlain(c); ++c) collator.getSortKey(&c, 1, keys[c].data(), sizeof keys[c]);
        return keys;
    };
    const Keys letterKeys = keysOf(*letters), keys = keysOf(*collator_);
    for (char16_t c = u' '; isPlain(c); ++c) {
        BYTE letter = 1;
        BYTE caseOfLetter = 0;
        bool standsAlone = true;
        for (char16_t other = u' '; isPlain(other); ++other) {
            if (letterKeys[other] < letterKeys[c]) {
                ++letter;
            } else if (letterKeys[other] == letterKeys[c]) {
                // Leaves the letter to ICU if a different letter has the same position in the sort order: in
                // Lithuanian, "y" sorts like an "i" with an accent.
                if (toLowerChar(other) != toLowerChar(c)) standsAlone = false;
                if (keys[other] < keys[c]) ++caseOfLetter;
            }
        }
        places_[0][c] = standsAlone ? letter : 0;
        caseOfLetter_[c] = caseOfLetter;
    }
    places_[asInLanguage] = places_[0];
    for (char16_t c = u' '; isPlain(c); ++c) places_[ignoreCase][c] = places_[0][toLowerChar(c)];
    places_[allFlags] = places_[ignoreCase];
    // Separates "I" from "i", because the small letter of "I" is "ı" in Turkish and Azeri.
    if (hasDotlessI_) places_[allFlags][u'I'] = places_[0][u'I'];
}

std::optional<int> Collation::compareAscii(TextView a, TextView b, DWORD flags) const noexcept {
    const AsciiPlaces& places = places_[flags & allFlags];
    const bool matchCase = !(flags & ignoreCase);
    const auto place = [&places](char16_t unit) -> int { return unit < asciiCount ? places[unit] : 0; };
    // Whether the letter before `next` can be compared on its own: an accent after it, for instance, would
    // change it.
    const auto standsAlone = [&](TextView text, std::size_t next) {
        return next >= text.size() || place(text[next]) != 0;
    };

    const std::size_t common = std::min(a.size(), b.size());
    int cases = 0;
    for (std::size_t i = 0; i < common; ++i) {
        const int placeInA = place(a[i]);
        const int placeInB = place(b[i]);
        if (placeInA == 0 || placeInB == 0) return std::nullopt;
        if (placeInA != placeInB) {
            if (!standsAlone(a, i + 1) || !standsAlone(b, i + 1)) return std::nullopt;
            return placeInA - placeInB;
        }
        if (matchCase && cases == 0) cases = caseOfLetter_[a[i]] - caseOfLetter_[b[i]];
    }
    if (!standsAlone(a, common) || !standsAlone(b, common)) return std::nullopt;
    if (a.size() != b.size()) return a.size() < b.size() ? -1 : 1;
    return cases;
}

int Collation::compareAny(TextView a, TextView b) const {
    UErrorCode status = U_ZERO_ERROR;
    if (collator_) {
        const UCollationResult result = collator_->compare(a.data(), static_cast<int32_t>(a.size()), b.data(),
                                                           static_cast<int32_t>(b.size()), status);
        if (U_SUCCESS(status)) return result != UCOL_EQUAL ? result : compareControls(a, b);
    }
    return a.compare(b);
}

void Collation::copySmall(TextView text, DWORD flags, char16_t* small) const {
    std::ranges::transform(text, small, toLowerChar);
    if (!hasDotlessI_ || !(flags & asInLanguage)) return;
    for (std::size_t i = text.find(u'I'); i != TextView::npos; i = text.find(u'I', i + 1))
        small[i] = u'\u0131';
}

int Collation::compare(TextView a, TextView b, DWORD flags) const {
    if (a == b) return 0;
    if (const auto result = compareAscii(a, b, flags)) return *result;
    if (!(flags & ignoreCase)) return compareAny(a, b);

    // Compares lower-case copies, because if ICU ignored case, it would also ignore whether letters are
    // full-width.
    std::array<char16_t, 512> room;
    std::vector<char16_t> largerRoom;
    char16_t* lower = room.data();
    if (a.size() + b.size() > room.size()) {
        largerRoom.resize(a.size() + b.size());
        lower = largerRoom.data();
    }
    copySmall(a, flags, lower);
    copySmall(b, flags, lower + a.size());
    return compareAny({lower, a.size()}, {lower + a.size(), b.size()});
}

void Collation::appendSortKey(TextView text, DWORD flags, std::vector<BYTE>& key) const {
    std::array<char16_t, 256> room;
    std::vector<char16_t> largerRoom;
    if (flags & ignoreCase) {
        if (text.size() > room.size()) largerRoom.resize(text.size());
        char16_t* lower = largerRoom.empty() ? room.data() : largerRoom.data();
        copySmall(text, flags, lower);
        text = {lower, text.size()};
    }
    if (!collator_) {
        appendUnits(text, key);
        return key.push_back(0);
    }

    const std::size_t start = key.size();
    const auto write = [&](std::size_t size) {
        key.resize(start + size);
        return static_cast<std::size_t>(
            collator_->getSortKey(text.empty() ? u"" : text.data(), static_cast<int32_t>(text.size()),
                                  key.data() + start, static_cast<int32_t>(size)));
    };
    const std::size_t guess = 2 * text.size() + 16;
    const std::size_t size = write(guess);
    if (size > guess) write(size);
    if (size == 0) throw std::bad_alloc();
    key.resize(start + size);
    if (!hasControls(text)) return;
    key.back() = 1;
    appendUnits(text, key);
    key.push_back(0);
}

}  // namespace varnock
