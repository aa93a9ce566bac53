/*
 * Works out which ICU locale applies to language, numbers, money, dates and sorting. For each
 * category, `localeFor` tries the process's setting and then the environment, and `localeNamed`
 * turns each POSIX name into a locale that `settled` completes. Latin digits are chosen last, on
 * the finished number and money locales.
 */
#include "platform/locale/locale_parts.h"

#include <unicode/localebuilder.h>
#include <unicode/uchar.h>
#include <unicode/uscript.h>

#include <algorithm>
#include <clocale>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

namespace varnock {

namespace {

// Adds a missing region, on which currency, measures and calendars depend. Removes variants such as "POSIX".
icu::Locale settled(icu::Locale locale) {
    UErrorCode status = U_ZERO_ERROR;
    if (*locale.getVariant()) locale = icu::LocaleBuilder().setLocale(locale).setVariant("").build(status);
    // Likely subtags add a script as well as the region: "de" becomes "de_Latn_DE".
    if (!*locale.getCountry()) locale.addLikelySubtags(status);
    return locale;
}

// How to read the locale "C": as English, or as unset, because many programs choose "C" only to parse
// numbers.
enum class PlainLocale { isEnglish, isUnset };

// Parses a name such as "sr_RS.UTF-8@latin". Returns none if it has no language.
std::optional<icu::Locale> localeNamed(const char* text, PlainLocale plain) {
    const std::string_view name = text ? text : "";
    const std::string base(name.substr(0, name.find_first_of(".@")));
    if (base == "C" || base == "POSIX") {
        return plain == PlainLocale::isEnglish ? std::optional(icu::Locale::getUS()) : std::nullopt;
    }
    icu::Locale locale = icu::Locale::createCanonical(base.c_str());
    if (locale.isBogus() || !*locale.getISO3Language()) return std::nullopt;
    // Without an "@", `find` returns the largest value, so this becomes the name's length and the
    // script lookup gets the empty text at its end. In "sr_RS@latin" it is 6, the start of
    // "latin".
    const std::size_t modifier = std::min(name.find('@'), name.size() - 1) + 1;
    const int script = u_getPropertyValueEnum(UCHAR_SCRIPT, name.data() + modifier);
    // Leaves out modifiers that name no script, such as "euro", for which ICU returns -1, and the
    // values for common and inherited characters.
    if (script > USCRIPT_INHERITED) {
        UErrorCode status = U_ZERO_ERROR;
        const char* const code = uscript_getShortName(static_cast<UScriptCode>(script));
        locale = icu::LocaleBuilder().setLocale(locale).setScript(code).build(status);
    }
    return settled(std::move(locale));
}

// The first usable choice wins. A program starts in the locale "C" until it calls `setlocale`, so
// "C" there counts as unset. `plain` applies just to the category's own variable: LC_NUMERIC=C
// falls through to LANG, but LC_MESSAGES=C means English.
icu::Locale localeFor(int category, const char* variable, PlainLocale plain) {
    const std::optional<icu::Locale> choices[] = {
        localeNamed(std::setlocale(category, nullptr), PlainLocale::isUnset),
        localeNamed(std::getenv("LC_ALL"), PlainLocale::isEnglish),
        localeNamed(std::getenv(variable), plain),
        localeNamed(std::getenv("LANG"), PlainLocale::isEnglish),
    };
    for (const std::optional<icu::Locale>& choice : choices) {
        if (choice) return *choice;
    }
    return icu::Locale::getUS();
}

}  // namespace

LocaleParts::LocaleParts(icu::Locale all) {
    language = numbers = money = dates = order = settled(std::move(all));
    chooseDigits();
}

LocaleParts LocaleParts::ofProcess() {
    LocaleParts parts;
    parts.language = localeFor(LC_MESSAGES, "LC_MESSAGES", PlainLocale::isEnglish);
    parts.numbers = localeFor(LC_NUMERIC, "LC_NUMERIC", PlainLocale::isUnset);
    parts.money = localeFor(LC_MONETARY, "LC_MONETARY", PlainLocale::isUnset);
    parts.dates = localeFor(LC_TIME, "LC_TIME", PlainLocale::isUnset);
    parts.order = localeFor(LC_COLLATE, "LC_COLLATE", PlainLocale::isUnset);
    parts.chooseDigits();
    return parts;
}

// Must run after the locales are assigned, since assigning a locale replaces its keywords too.
void LocaleParts::chooseDigits() {
    for (icu::Locale* part : {&numbers, &money}) {
        UErrorCode status = U_ZERO_ERROR;
        part->setKeywordValue("numbers", "latn", status);
    }
}

}  // namespace varnock
