// Superscript and subscript digits, as in 10³ and H₂O.
#pragma once

#include "platform/text/string.h"

namespace varnock {

enum class TextHeight : BYTE { line, raised, lowered };

// Replaces digits and signs by superscript or subscript characters, because text objects can't raise or lower
// single characters. Letters don't change.
CString atHeight(TextView text, TextHeight height);

}  // namespace varnock
