// The form in which report files store passwords and connection texts. It keeps nothing secret, because every
// copy of the library can undo it: it only spares users the sight of such texts.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Returns only printable ASCII characters. An empty text remains empty.
CString scrambleText(TextView text);
// Whether the text has the form that scrambleText writes.
bool isScrambledText(TextView text);

// Read the current form and that of older files. The result is unreadable if the text was not scrambled, or
// by a program with another table: that can't be detected.
CString unscrambleTextWide(TextView scrambled);
// For texts that were in a code page instead of UTF-16 before they were scrambled, as in older files.
CString unscrambleText(TextView scrambled);

}  // namespace varnock
