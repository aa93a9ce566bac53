// What locales say, by item number (platform/locale/locale_items.h), and which calendars the user has.
#pragma once

#include <algorithm>

#include "platform/locale/calendars.h"
#include "platform/locale/locale_items.h"

namespace varnock {

constexpr LCID getDefaultLcid() noexcept {
    return userDefaultLocale;
}

// True when the text is not empty.
inline bool getLocaleString(DWORD item, CString& text, LCID locale) {
    text = localeItem(locale, item);
    return !text.empty();
}
inline bool getDefaultLocaleString(DWORD item, CString& text) {
    return getLocaleString(item, text, userDefaultLocale);
}
// The three letters that name the locale's language in the names of satellite modules.
inline bool getLocaleStringBool(CString& text, LCID locale) {
    return getLocaleString(locale_item::languageAbbreviation, text, locale);
}

inline WORD getCalendarCount() {
    return static_cast<WORD>(localeCalendars(userDefaultLocale).size());
}
// The index is below the count.
inline DWORD getCalendarId(WORD index) {
    return localeCalendars(userDefaultLocale)[index];
}
inline bool isCalendarAvailable(DWORD id) {
    return std::ranges::find(localeCalendars(userDefaultLocale), id) !=
           localeCalendars(userDefaultLocale).end();
}
// Calendars that count the years of an era.
constexpr bool isEraCalendar(DWORD id) noexcept {
    return id == calendar::japanese || id == calendar::taiwanese;
}

}  // namespace varnock
