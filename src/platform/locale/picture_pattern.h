// ICU's texts in the form that the system uses.
#pragma once

#include <unicode/unistr.h>

#include "platform/text/string.h"

namespace varnock {

// Without direction marks, and with usual no-break spaces in place of narrow ones, which few fonts have.
CString plainText(const icu::UnicodeString& text);

// The picture (y M d h H m s t, the rest quoted where it would be read as letters) of a date pattern.
CString pictureFromPattern(const icu::UnicodeString& pattern);

}  // namespace varnock
