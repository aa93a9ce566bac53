// Formatting of dates and times by a picture, such as "d MMMM yyyy". Its letters are y M d g (era) h H m s t;
// literal text is in single quotes.
#pragma once

#include "platform/base/date_fields.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

enum class PictureCalendar {
    gregorian,
    ofLocale,  // the locale's own calendar, such as the Japanese one, or Gregorian if it has none
};

// Returns false and an empty text if the locale is unknown or the date doesn't exist in the calendar.
bool formatDatePicture(CString& text, LCID locale, const DateFields& moment, TextView picture,
                       PictureCalendar calendar = PictureCalendar::gregorian);

class ItemTable;

// Formats a valid date in the Gregorian calendar, with the names in `items`.
void writeDatePicture(CString& text, const ItemTable& items, const DateFields& moment, TextView picture);

}  // namespace varnock
