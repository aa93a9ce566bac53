// The pictures that tell users how to type dates and times.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Return a picture such as "yyyy-MM-dd", which tells users what to type. With quoted separators, programs can
// read the picture.
CString buildDatePictureHint(bool quoteSeparators, bool localizedLetters);
CString buildTimePictureHint(bool quoteSeparators, bool localizedLetters, bool ofDateTime);

}  // namespace varnock
