// The calendars that dates are written in, by number.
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

// From the text of `locale_item::calendar`; 0 when that is empty.
DWORD calendarNumber(TextView text) noexcept;

// The calendars that a locale offers, its own first.
std::span<const DWORD> localeCalendars(LCID locale);
std::span<const DWORD> calendarsOfLanguage(std::string_view language, std::string_view country) noexcept;

// A day in another calendar. The names stay for the life of the process.
struct CalendarDay {
    int year = 0;
    int month = 0;
    int day = 0;
    TextView era;
    TextView monthName;
    TextView shortMonthName;
};

// None for a Gregorian calendar and for days before the calendar begins.
std::optional<CalendarDay> dayInCalendar(DWORD calendar, const DateFields& date);

// What people mean by a date with four digits for the year: one of the calendar if that lies between 1900 and
// 2100, else a Gregorian one, which needn't exist. Names of months are Gregorian.
DateFields dateAsWritten(DWORD calendar, const DateFields& written, bool hasNamedMonth = false);

// 26 is written as the letters for 20 and 6; thousands are left out, as is usual for years.
CString hebrewNumeral(int value);

}  // namespace varnock
