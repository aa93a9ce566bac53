// The pictures that tell users how to type dates and times.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// "yyyy-MM-dd" and its like: what users are told to type. Quoted separators make it a picture that programs
// read.
CString buildDatePictureHint(bool quoteSeparators, bool localizedLetters);
CString buildTimePictureHint(bool quoteSeparators, bool localizedLetters, bool ofDateTime);

}  // namespace varnock
