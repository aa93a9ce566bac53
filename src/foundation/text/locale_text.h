// The settings of locales, by item number (platform/locale/locale_items.h), and the user's calendars.
#pragma once

#include <algorithm>

#include "platform/locale/calendars.h"
#include "platform/locale/locale_items.h"

namespace varnock {

constexpr LCID getDefaultLcid() noexcept {
    return userDefaultLocale;
}

// Returns a setting of the locale. False if it is empty.
inline bool getLocaleString(DWORD item, CString& text, LCID locale) {
    text = localeItem(locale, item);
    return !text.empty();
}
inline bool getDefaultLocaleString(DWORD item, CString& text) {
    return getLocaleString(item, text, userDefaultLocale);
}
// Returns the three letters that stand for the locale's language in the names of satellite modules.
inline bool getLocaleStringBool(CString& text, LCID locale) {
    return getLocaleString(locale_item::languageAbbreviation, text, locale);
}

inline WORD getCalendarCount() {
    return static_cast<WORD>(localeCalendars(userDefaultLocale).size());
}
// The index must be less than the count.
inline DWORD getCalendarId(WORD index) {
    return localeCalendars(userDefaultLocale)[index];
}
inline bool isCalendarAvailable(DWORD id) {
    return std::ranges::find(localeCalendars(userDefaultLocale), id) !=
           localeCalendars(userDefaultLocale).end();
}
// Whether the calendar counts the years of an era.
constexpr bool isEraCalendar(DWORD id) noexcept {
    return id == calendar::japanese || id == calendar::taiwanese;
}

}  // namespace varnock
