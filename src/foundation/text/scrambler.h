// Stored passwords and connection texts as report files hold them. Every copy of the library can undo this,
// so it keeps nothing secret: it only spares users the sight of such texts.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Printable ASCII, whatever the text; empty for an empty text.
CString scrambleText(TextView text);
// Whether the text has the form that scrambleText writes.
bool isScrambledText(TextView text);

// These read the forms of older files, too. Nothing tells whether a text was scrambled at all, or by a
// program with another table: then the answer is no text that anybody can read.
CString unscrambleTextWide(TextView scrambled);
// For what was narrow text before it was scrambled, as in the older files.
CString unscrambleText(TextView scrambled);

}  // namespace varnock
