// Pictures, the format texts in formulas, such as "dd.MM.yyyy", "hh:mm tt" and "#,##0.00".
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Format a value as the picture says. Dates and times are appended to `text`; `number` has the digits of a
// number, and is replaced by the formatted text. False if the picture is invalid.
bool formatDatePicture(LONG day, TextView picture, CString& text);
bool formatTimePicture(LONG seconds, TextView picture, TextView am, TextView pm, CString& text);
bool formatDateTimePicture(LONG day, LONG seconds, TextView picture, TextView am, TextView pm, CString& text);
bool applyNumberPicture(TextView picture, TextView thousandsSeparator, TextView decimalSeparator,
                        CString& number);
// Returns how many digits a number's picture has after the decimal point.
LONG decimalsOfPicture(TextView picture);

// Returns the maximum length of a date or time that is formatted with `picture`. `maxHalfOfDayLength` is the
// length of the longest text for AM or PM.
DWORD maxPictureLength(TextView picture, DWORD maxHalfOfDayLength, bool allowsDates, bool allowsTimes);

}  // namespace varnock
