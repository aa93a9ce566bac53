#include "platform/locale/value_texts.h"

#include <unicode/dcfmtsym.h>
#include <unicode/dtptngen.h>
#include <unicode/gregocal.h>

#include <cmath>
#include <cstdlib>
#include <limits>

#include "platform/com/date_fields.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

constexpr double millisecondsPerDay = 86400000;
constexpr double unixEpoch = 25569;  // 1 January 1970 as an automation date
constexpr std::size_t longestDate = 100;

std::unique_ptr<const icu::SimpleDateFormat> makeFormat(const icu::UnicodeString& pattern,
                                                        const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    auto format = std::make_unique<icu::SimpleDateFormat>(pattern, locale, status);
    auto calendar = std::make_unique<icu::GregorianCalendar>(*icu::TimeZone::getGMT(), locale, status);
    // Automation dates know no change of calendars.
    calendar->setGregorianChange(-std::numeric_limits<double>::max(), status);
    format->adoptCalendar(calendar.release());
    format->setLenient(false);
    return format;
}

// ICU's formats keep state while they work, so each caller has its own.
std::unique_ptr<icu::SimpleDateFormat> ownFormat(const icu::SimpleDateFormat& format) {
    return std::unique_ptr<icu::SimpleDateFormat>(format.clone());
}

}  // namespace

NumberTexts::NumberTexts(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::DecimalFormatSymbols symbols(locale, status);
    decimalPoint_ = symbols.getConstSymbol(icu::DecimalFormatSymbols::kDecimalSeparatorSymbol)[0];
    groupSeparator_ = symbols.getConstSymbol(icu::DecimalFormatSymbols::kGroupingSeparatorSymbol)[0];
}

CString NumberTexts::plainText(const DigitRun& number) const {
    if (!number.count) return u"0";
    // How many of the digits stand before the decimal point.
    const int whole = number.count + number.exponent;
    const auto digit = [&](int place) {
        return place >= 0 && place < number.count ? static_cast<char16_t>(number.digits[place]) : u'0';
    };
    CString text(number.negative ? u"-" : u"");
    for (int place = std::min(whole - 1, 0); place < whole; ++place) text += digit(place);
    if (whole < number.count) text += decimalPoint_;
    for (int place = whole; place < number.count; ++place) text += digit(place);
    return text;
}

CString NumberTexts::shortText(const DigitRun& number) const {
    constexpr int longestWhole = 15;
    constexpr int smallestExponent = -4;
    const int exponent = number.count + number.exponent - 1;
    if (!number.count || (exponent < longestWhole && exponent >= smallestExponent)) return plainText(number);
    DigitRun mantissa = number;
    mantissa.exponent = 1 - number.count;
    CString text = plainText(mantissa);
    text += exponent < 0 ? u"E-" : u"E+";
    const int size = std::abs(exponent);
    if (size >= 100) text += static_cast<char16_t>(u'0' + size / 100);
    text += static_cast<char16_t>(u'0' + size / 10 % 10);
    text += static_cast<char16_t>(u'0' + size % 10);
    return text;
}

std::optional<DigitRun> NumberTexts::parse(TextView text) const {
    text = trimmed(text);
    DigitRun run;
    const auto takeSign = [&](bool& negative) {
        if (text.empty() || (text.front() != u'-' && text.front() != u'+')) return;
        negative = text.front() == u'-';
        text.remove_prefix(1);
    };
    takeSign(run.negative);
    text.remove_prefix(countLeadingSpaces(text));
    bool hasDigits = false;
    bool inFraction = false;
    for (; !text.empty(); text.remove_prefix(1)) {
        const char16_t character = text.front();
        if (isAsciiDigit(character)) {
            hasDigits = true;
            run.append(character - u'0');
            run.exponent -= inFraction;
        } else if (character == decimalPoint_ && !inFraction) {
            inFraction = true;
        } else if (hasDigits && !inFraction &&
                   (character == groupSeparator_ ||
                    (isBlankChar(character) && isBlankChar(groupSeparator_)))) {
            continue;
        } else {
            break;
        }
    }
    if (!hasDigits) return std::nullopt;
    if (!text.empty() && (text.front() | 0x20) == u'e') {
        text.remove_prefix(1);
        bool negative = false;
        takeSign(negative);
        if (text.empty()) return std::nullopt;
        int exponent = 0;
        for (; !text.empty() && isAsciiDigit(text.front()); text.remove_prefix(1)) {
            exponent = std::min(exponent * 10 + (text.front() - u'0'), 100000);
        }
        run.exponent += negative ? -exponent : exponent;
    }
    if (!text.empty()) return std::nullopt;
    return run;
}

DateTexts::DateTexts(const icu::Locale& locale) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::DateTimePatternGenerator> patterns(
        icu::DateTimePatternGenerator::createInstance(locale, status));
    const auto best = [&](const char16_t* skeleton) {
        // Hosts expect the blank of the keyboard before "AM".
        return patterns->getBestPattern(skeleton, status).findAndReplace(u"\u202F", u" ");
    };
    const icu::UnicodeString date = best(u"yMd");
    const icu::UnicodeString time = best(u"jms");
    date_ = makeFormat(date, locale);
    time_ = makeFormat(time, locale);

    // "yy" reads a year of two digits as one near today.
    icu::UnicodeString shortYear(date);
    if (shortYear.indexOf(u"yy") < 0) shortYear.findAndReplace(u"y", u"yy");
    const icu::UnicodeString times[] = {time, best(u"jm"), u"H:m:s", u"H:m"};
    for (const icu::UnicodeString& day :
         {icu::UnicodeString(u"yyyy-MM-dd"), shortYear, best(u"yMMMd"), best(u"yMMMMd")}) {
        readableDates_.push_back(makeFormat(day, locale));
        for (const icu::UnicodeString& hour : times) {
            readableDates_.push_back(makeFormat(day + icu::UnicodeString(u' ') + hour, locale));
        }
    }
    for (const icu::UnicodeString& hour : times) readableTimes_.push_back(makeFormat(hour, locale));
}

std::optional<CString> DateTexts::text(DATE date) const {
    const auto fields = fieldsFromDate(date);
    if (!fields) return std::nullopt;
    const auto day = dateFromFields({.year = fields->year, .month = fields->month, .day = fields->day});
    if (!day) return std::nullopt;
    const int seconds = fields->hour * 3600 + fields->minute * 60 + fields->second;
    const double time = (*day - unixEpoch) * millisecondsPerDay + seconds * 1000.0;
    icu::UnicodeString text;
    if (*day != 0) ownFormat(*date_)->format(time, text);
    if (seconds || *day == 0) {
        if (!text.isEmpty()) text += u' ';
        ownFormat(*time_)->format(time, text);
    }
    return CString(TextView(text.getBuffer(), static_cast<std::size_t>(text.length())));
}

std::optional<DATE> DateTexts::parse(TextView text) const {
    text = trimmed(text);
    if (text.empty() || text.size() > longestDate) return std::nullopt;
    const icu::UnicodeString whole(false, text.data(), static_cast<int32_t>(text.size()));
    const auto read = [&](const Format& format) -> std::optional<double> {
        icu::ParsePosition position;
        const double time = ownFormat(*format)->parse(whole, position);
        if (position.getErrorIndex() >= 0 || position.getIndex() != whole.length()) return std::nullopt;
        return time / millisecondsPerDay;
    };
    for (const Format& format : readableDates_) {
        const auto days = read(format);
        if (!days) continue;
        const double day = std::floor(*days) + unixEpoch;
        const double time = *days - std::floor(*days);
        const DATE date = day < 0 ? day - time : day + time;
        return fieldsFromDate(date) ? std::optional(date) : std::nullopt;
    }
    for (const Format& format : readableTimes_) {
        if (const auto time = read(format)) return *time;
    }
    return std::nullopt;
}

}  // namespace varnock
