// Dates and times written by a picture: y M d g (era) h H m s t, with literal text in single quotes.
#pragma once

#include "platform/base/date_fields.h"
#include "platform/locale/locale_settings.h"

namespace varnock {

enum class PictureCalendar {
    gregorian,
    ofLocale,  // the locale's own calendar apart from the Gregorian one, such as the Japanese for Japan
};

// False, and an empty text, for a date that the calendar doesn't have or an unknown locale.
bool formatDatePicture(CString& text, LCID locale, const DateFields& moment, TextView picture,
                       PictureCalendar calendar = PictureCalendar::gregorian);

class ItemTable;

// As `formatDatePicture`, for a moment that exists, in the Gregorian calendar.
void writeDatePicture(CString& text, const ItemTable& items, const DateFields& moment, TextView picture);

}  // namespace varnock
