#include "platform/locale/calendars.h"

#include <unicode/calendar.h>
#include <unicode/dtfmtsym.h>
#include <unicode/smpdtfmt.h>

#include <algorithm>
#include <chrono>

#include "platform/locale/locale_items.h"
#include "platform/locale/locale_record.h"
#include "platform/locale/picture_pattern.h"

namespace varnock {

namespace {

constexpr int firstEra = 232;  // the Meiji era; earlier eras, which didn't match the reigns, are rejected
constexpr int adarOfLeapYears = 13;

// A calendar that differs from the Gregorian one only in its year numbers.
struct CountedCalendar {
    DWORD calendar;
    int yearsAdded;
    LCID locale;
    TextView era;
};
constexpr CountedCalendar countedCalendars[] = {
    {calendar::taiwanese, -1911, 0x0404, u"\u6C11\u570B"},
    {calendar::korean, 2333, 0x0412, u"\uB2E8\uAE30"},
    {calendar::thai, 543, 0x001E, u"\u0E1E.\u0E28."},
};

std::optional<CalendarDay> dayInCountedCalendar(const CountedCalendar& counted, const DateFields& date) {
    const int year = date.year + counted.yearsAdded;
    if (year < 1) return std::nullopt;
    const auto month = static_cast<DWORD>(date.month - 1);
    return CalendarDay{year,
                       date.month,
                       date.day,
                       counted.era,
                       localeItem(counted.locale, locale_item::monthNames + month),
                       localeItem(counted.locale, locale_item::shortMonthNames + month)};
}

// The names of a calendar with months or eras of its own.
struct CalendarNames {
    std::vector<CString> months, shortMonths, eras;

    explicit CalendarNames(const icu::Locale& locale) {
        UErrorCode status = U_ZERO_ERROR;
        const icu::SimpleDateFormat format(icu::UnicodeString(u"y"), locale, status);
        if (U_FAILURE(status)) return;
        const icu::DateFormatSymbols& symbols = *format.getDateFormatSymbols();
        int32_t count = 0;
        const auto read = [&count](const icu::UnicodeString* names) {
            std::vector<CString> result;
            std::transform(names, names + count, std::back_inserter(result), plainText);
            return result;
        };
        months = read(symbols.getMonths(count));
        shortMonths = read(symbols.getShortMonths(count));
        eras = read(symbols.getEras(count));
    }
};

// Calendars with months or eras of their own.
struct OwnCalendar {
    DWORD calendar;
    const char* locale;
    BuiltOnce<CalendarNames> names{};
};
const OwnCalendar ownCalendars[] = {
    {calendar::japanese, "ja_JP@calendar=japanese"},
    {calendar::hijri, "ar_SA@calendar=islamic-civil"},
    {calendar::hebrew, "he_IL@calendar=hebrew"},
};

// Returns the ICU calendar that converts dates, or null if ICU can't create it. Each thread has its own,
// because the calendar stores the day that it converts.
icu::Calendar* converterFor(const OwnCalendar& own) {
    thread_local std::unique_ptr<icu::Calendar> converters[std::size(ownCalendars)];
    std::unique_ptr<icu::Calendar>& converter = converters[&own - ownCalendars];
    if (!converter) {
        UErrorCode status = U_ZERO_ERROR;
        converter.reset(
            icu::Calendar::createInstance(*icu::TimeZone::getGMT(), icu::Locale(own.locale), status));
        if (U_FAILURE(status)) converter.reset();
    }
    return converter.get();
}

bool isHebrewLeapYear(int year) {
    return (7 * year + 1) % 19 < 7;
}

std::optional<DateFields> fromOwnCalendar(const OwnCalendar& own, const DateFields& written) {
    icu::Calendar* converter = converterFor(own);
    const bool isHebrew = own.calendar == calendar::hebrew;
    const bool isLeap = isHebrew && isHebrewLeapYear(written.year);
    // Rejects impossible months first, because ICU would count through all months up to a huge number.
    const bool mayBeDay =
        written.month >= 1 && written.month <= (isLeap ? 13 : 12) && written.day >= 1 && written.day <= 30;
    if (!converter || !mayBeDay) return std::nullopt;
    // Skips ICU's number for the first Adar, a month that only Hebrew leap years have.
    const bool isBehindGap = isHebrew && !isLeap && written.month > 5;
    UErrorCode status = U_ZERO_ERROR;
    converter->clear();
    converter->set(written.year, isBehindGap ? written.month : written.month - 1, written.day);
    const double time = converter->getTime(status);
    if (U_FAILURE(status)) return std::nullopt;
    using namespace std::chrono;
    const year_month_day date(
        floor<days>(sys_time<milliseconds>(milliseconds(static_cast<std::int64_t>(time)))));
    return DateFields{.year = static_cast<int>(date.year()),
                      .month = static_cast<int>(static_cast<unsigned>(date.month())),
                      .day = static_cast<int>(static_cast<unsigned>(date.day()))};
}

std::optional<CalendarDay> dayInOwnCalendar(const OwnCalendar& own, const DateFields& date) {
    icu::Calendar* converter = converterFor(own);
    if (!converter) return std::nullopt;
    using namespace std::chrono;
    const auto days = sys_days(year_month_day(year(date.year), month(static_cast<unsigned>(date.month)),
                                              day(static_cast<unsigned>(date.day))));
    UErrorCode status = U_ZERO_ERROR;
    converter->setTime(static_cast<double>(duration_cast<milliseconds>(days.time_since_epoch()).count()),
                       status);
    const int era = converter->get(UCAL_ERA, status);
    auto month = static_cast<std::size_t>(converter->get(UCAL_MONTH, status));
    CalendarDay result{converter->get(UCAL_YEAR, status),
                       static_cast<int>(month) + 1,
                       converter->get(UCAL_DATE, status),
                       {},
                       {},
                       {}};
    if (U_FAILURE(status) || result.year < 1) return std::nullopt;
    if (own.calendar == calendar::japanese && era < firstEra) return std::nullopt;
    if (own.calendar == calendar::hebrew) {
        // Numbers the months without a gap, because ICU also counts the first Adar in years that don't have
        // it.
        const bool isLeap = isHebrewLeapYear(result.year);
        if (!isLeap && month > 5) --result.month;
        if (isLeap && month == 6) month = adarOfLeapYears;
    }

    const CalendarNames& names = own.names.get(icu::Locale(own.locale));
    const auto name = [](const std::vector<CString>& all, std::size_t index) {
        return index < all.size() ? all[index].view() : TextView();
    };
    result.era = name(names.eras, static_cast<std::size_t>(era));
    result.monthName = name(names.months, month);
    result.shortMonthName = name(names.shortMonths, month);
    return result;
}

template <class Known, std::size_t count>
const Known* find(const Known (&known)[count], DWORD calendar) {
    const auto* found = std::ranges::find(known, calendar, &Known::calendar);
    return found == std::end(known) ? nullptr : found;
}

}  // namespace

DWORD calendarNumber(TextView text) noexcept {
    DWORD number = 0;
    for (const char16_t digit : text) {
        if (digit < u'0' || digit > u'9' || number > 100) break;
        number = number * 10 + (digit - u'0');
    }
    return number;
}

std::span<const DWORD> calendarsOfLanguage(std::string_view language, std::string_view country) noexcept {
    using namespace calendar;
    static constexpr DWORD ofJapan[] = {gregorian, gregorianEnglish, japanese};
    static constexpr DWORD ofTaiwan[] = {gregorian, gregorianEnglish, taiwanese};
    static constexpr DWORD ofKorea[] = {gregorian, gregorianEnglish, korean};
    static constexpr DWORD ofIsrael[] = {gregorian, gregorianEnglish, hebrew};
    static constexpr DWORD ofThailand[] = {thai, gregorian, gregorianEnglish};
    static constexpr DWORD ofArabia[] = {hijri,
                                         gregorian,
                                         gregorianEnglish,
                                         gregorianMiddleEastFrench,
                                         gregorianArabic,
                                         gregorianEnglishInArabic,
                                         gregorianFrenchInArabic};
    static constexpr DWORD ofArabs[] = {gregorian,
                                        gregorianEnglish,
                                        hijri,
                                        gregorianMiddleEastFrench,
                                        gregorianArabic,
                                        gregorianEnglishInArabic,
                                        gregorianFrenchInArabic};
    static constexpr DWORD ofOthers[] = {gregorian};
    if (language == "ja") return ofJapan;
    if (language == "zh" && country == "TW") return ofTaiwan;
    if (language == "ko") return ofKorea;
    if (language == "he") return ofIsrael;
    if (language == "th") return ofThailand;
    if (language == "ar") return country == "SA" ? std::span<const DWORD>(ofArabia) : ofArabs;
    return ofOthers;
}

std::span<const DWORD> localeCalendars(LCID locale) {
    const LocaleRecord* record = findLocaleRecord(locale);
    if (!record) return {};
    return calendarsOfLanguage(record->parts().dates.getLanguage(), record->parts().dates.getCountry());
}

std::optional<CalendarDay> dayInCalendar(DWORD calendar, const DateFields& date) {
    if (const CountedCalendar* counted = find(countedCalendars, calendar))
        return dayInCountedCalendar(*counted, date);
    if (const OwnCalendar* own = find(ownCalendars, calendar)) return dayInOwnCalendar(*own, date);
    return std::nullopt;
}

DateFields dateAsWritten(DWORD calendar, const DateFields& written, bool hasNamedMonth) {
    std::optional<DateFields> date;
    if (const CountedCalendar* counted = find(countedCalendars, calendar)) {
        date = written;
        date->year -= counted->yearsAdded;
    } else if (const OwnCalendar* own = hasNamedMonth ? nullptr : find(ownCalendars, calendar)) {
        date = fromOwnCalendar(*own, written);
    }
    if (!date || date->year < 1900 || date->year > 2100 || !isRealMoment(*date)) return written;
    // Converts the date back to detect days that don't exist: ICU takes the 30th of a month of 29 days for
    // the first of the next month.
    const std::optional<CalendarDay> back = dayInCalendar(calendar, *date);
    const bool isSame =
        back && back->year == written.year && back->month == written.month && back->day == written.day;
    return isSame ? *date : written;
}

CString hebrewNumeral(int value) {
    constexpr TextView units = u"\u05D0\u05D1\u05D2\u05D3\u05D4\u05D5\u05D6\u05D7\u05D8";
    constexpr TextView tens = u"\u05D9\u05DB\u05DC\u05DE\u05E0\u05E1\u05E2\u05E4\u05E6";
    constexpr TextView hundreds = u"\u05E7\u05E8\u05E9\u05EA";
    CString result;
    int rest = value % 1000;
    for (; rest >= 400; rest -= 400) result += hundreds[3];
    if (rest >= 100) result += hundreds[static_cast<std::size_t>(rest / 100 - 1)];
    rest %= 100;
    // Writes 15 and 16 as 9 + 6 and 9 + 7, because 10 + 5 and 10 + 6 would be letters of God's name.
    const int ten = rest == 15 || rest == 16 ? 0 : rest / 10;
    if (rest == 15 || rest == 16) result += units[8];
    if (ten > 0) result += tens[static_cast<std::size_t>(ten - 1)];
    const int unit = rest == 15 || rest == 16 ? rest - 9 : rest % 10;
    if (unit > 0) result += units[static_cast<std::size_t>(unit - 1)];
    if (result.length() == 1) result += u'\u05F3';
    if (result.length() > 1 && result[1] != u'\u05F3') result.insert(result.length() - 1, u"\u05F4");
    return result;
}

}  // namespace varnock
