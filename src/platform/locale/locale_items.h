// Locale items: numbered texts that describe how a locale writes numbers, money and dates.
#pragma once

#include "platform/locale/locale_settings.h"

namespace varnock {

namespace locale_item {
inline constexpr DWORD languageAbbreviation = 0x03;
inline constexpr DWORD listSeparator = 0x0C;
inline constexpr DWORD measurement = 0x0D;  // "0" metric, "1" U.S.
inline constexpr DWORD decimalSymbol = 0x0E;
inline constexpr DWORD thousandSymbol = 0x0F;
inline constexpr DWORD grouping = 0x10;  // group sizes from the right; "3;0" is 3 for all groups
inline constexpr DWORD decimals = 0x11;
inline constexpr DWORD leadingZero = 0x12;
inline constexpr DWORD currencySymbol = 0x14;
inline constexpr DWORD moneyDecimalSymbol = 0x16;
inline constexpr DWORD moneyThousandSymbol = 0x17;
inline constexpr DWORD moneyGrouping = 0x18;
inline constexpr DWORD moneyDecimals = 0x19;
inline constexpr DWORD positiveMoneyPattern = 0x1B;
inline constexpr DWORD negativeMoneyPattern = 0x1C;
inline constexpr DWORD shortDatePicture = 0x1F;
inline constexpr DWORD longDatePicture = 0x20;
inline constexpr DWORD morning = 0x28;
inline constexpr DWORD afternoon = 0x29;
// Each of these four is the first item of a list: seven days from Monday on, or twelve months.
inline constexpr DWORD dayNames = 0x2A;
inline constexpr DWORD shortDayNames = 0x31;
inline constexpr DWORD monthNames = 0x38;
inline constexpr DWORD shortMonthNames = 0x44;
inline constexpr DWORD timePicture = 0x1003;
inline constexpr DWORD calendar = 0x1009;
inline constexpr DWORD firstDayOfWeek = 0x100C;  // "0" is Monday
// The first week of a year: "0" the one with 1 January, "1" the first with seven days in the year, "2" the
// first with four.
inline constexpr DWORD firstWeekOfYear = 0x100D;
inline constexpr DWORD negativeNumberPattern = 0x1010;
// The first of twelve names as dates write them, such as the Russian "of March" for "March".
inline constexpr DWORD monthNamesInDates = 0x1011;
inline constexpr DWORD shortMonthNamesInDates = 0x101D;

// Added to an item's number to get its text without the user's changes.
inline constexpr DWORD withoutUserChanges = 0x80000000;
}  // namespace locale_item

// Returns an empty text for an unknown locale or item. The text stays valid until the process ends.
const CString& localeItem(LCID locale, DWORD item);

// Returns the tag of the locale that sorts the user's texts, such as "de-DE".
CString userTextOrderTag();
// Returns a tag that is the same for all locales with the same sort order.
CString userCollationTag();
// Adds the usual script to a tag: returns "zh-Hans-CN" for "zh-CN".
CString tagWithScript(const CString& tag);
// Returns the user's language, such as "zh-CN", or an empty text if it isn't East Asian. Chinese characters
// look different in each East Asian language, but texts don't say in which they are written.
std::string eastAsianLanguage();

// Changes an item of the user's locale, until the next call of `setUserLocale`.
void setUserLocaleItem(DWORD item, TextView text);

}  // namespace varnock
