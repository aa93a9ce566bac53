// Calendars by number, and the conversion of dates between them.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "platform/base/date_fields.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

namespace calendar {
inline constexpr DWORD gregorian = 1;
inline constexpr DWORD gregorianEnglish = 2;
inline constexpr DWORD japanese = 3;
inline constexpr DWORD taiwanese = 4;
inline constexpr DWORD korean = 5;
inline constexpr DWORD hijri = 6;
inline constexpr DWORD thai = 7;
inline constexpr DWORD hebrew = 8;
inline constexpr DWORD gregorianMiddleEastFrench = 9;
inline constexpr DWORD gregorianArabic = 10;
inline constexpr DWORD gregorianEnglishInArabic = 11;
inline constexpr DWORD gregorianFrenchInArabic = 12;
}  // namespace calendar

// Parses the text of `locale_item::calendar`. Returns 0 if it is empty.
DWORD calendarNumber(TextView text) noexcept;

// Returns the calendars that a locale offers, its default one first.
std::span<const DWORD> localeCalendars(LCID locale);
std::span<const DWORD> calendarsOfLanguage(std::string_view language, std::string_view country) noexcept;

// A day in a calendar other than the Gregorian one. The names stay valid until the process ends.
struct CalendarDay {
    int year = 0;
    int month = 0;
    int day = 0;
    TextView era;
    TextView monthName;
    TextView shortMonthName;
};

// Converts a Gregorian date. Returns none if `calendar` is Gregorian or begins after the date.
std::optional<CalendarDay> dayInCalendar(DWORD calendar, const DateFields& date);

// Converts a date that a user has written, with a four-digit year, from `calendar` to the Gregorian calendar.
// Returns the date unchanged if it doesn't exist in `calendar`, or would be outside the Gregorian years 1900
// to 2100. With `hasNamedMonth`, the month was written as a name and is a Gregorian one.
DateFields dateAsWritten(DWORD calendar, const DateFields& written, bool hasNamedMonth = false);

// Writes a number in Hebrew letters: 26 becomes the letters for 20 and 6. Omits thousands, as is usual for
// years.
CString hebrewNumeral(int value);

}  // namespace varnock
