// Pictures such as "yyyy-MM-dd", which tell users how to type dates and times.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Return the picture for the user's settings. With quoted separators, programs can read it.
CString buildDatePictureHint(bool quoteSeparators, bool localizedLetters);
CString buildTimePictureHint(bool quoteSeparators, bool localizedLetters, bool ofDateTime);

}  // namespace varnock
