// Texts that say how to reach a cube: "Provider=MSOLAP;User=ann;PWD=...#Sales". Values may stand in double
// quotes; the cube's name comes last.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Passwords don't count, nor the order of the settings and the letter case of their values.
bool sameOlapConnectionText(TextView a, TextView b);

// The same text, when it has no password.
CString withoutOlapPassword(const CString& text);

}  // namespace varnock
