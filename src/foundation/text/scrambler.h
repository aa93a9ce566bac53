// The form in which report files store passwords and connection texts. It keeps nothing secret, because every
// copy of the library can undo it: it only spares users the sight of such texts.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Returns only printable ASCII characters. An empty text remains empty.
CString scrambleText(TextView text);
// Whether the text has the form that scrambleText writes.
bool isScrambledText(TextView text);

// Restores a scrambled text from a current or older file. Any other text becomes unreadable, because older
// files don't mark scrambled texts.
CString unscrambleTextWide(TextView scrambled);
// Restores a text that was in a code page, not in UTF-16, when it was scrambled, as in older files.
CString unscrambleText(TextView scrambled);

}  // namespace varnock
