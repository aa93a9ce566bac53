// Format texts that a formula gives: "dd.MM.yyyy", "hh:mm tt", "#,##0.00".
#pragma once

#include "formula/value.h"
#include "foundation/errors/error_number.h"

namespace varnock {

// Each appends to the text; false for a picture that can't be read.
bool formatDatePicture(LONG day, TextView picture, CString& text);
bool formatTimePicture(LONG seconds, TextView picture, TextView am, TextView pm, CString& text);
bool formatDateTimePicture(LONG day, LONG seconds, TextView picture, TextView am, TextView pm, CString& text);
bool applyNumberPicture(TextView picture, TextView thousandsSeparator, TextView decimalSeparator,
                        CString& number);
// How many digits a number's picture has behind the point.
LONG decimalsOfPicture(TextView picture);

// The most characters that the picture can yield.
DWORD maxPictureLength(TextView picture, DWORD longestHalfOfDay, bool allowsDates, bool allowsTimes);

}  // namespace varnock
