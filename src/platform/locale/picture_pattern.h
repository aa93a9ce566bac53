// Conversion of ICU's texts and date patterns to the forms that this library uses.
#pragma once

#include <unicode/unistr.h>

#include "platform/text/string.h"

namespace varnock {

// Removes direction marks, and replaces narrow no-break spaces, which few fonts have, by ordinary ones.
CString plainText(const icu::UnicodeString& text);

// Converts a date pattern of ICU to a picture with the letters y M d h H m s t. Quoted text stays quoted.
CString pictureFromPattern(const icu::UnicodeString& pattern);

}  // namespace varnock
