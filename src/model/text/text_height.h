// Figures that stand above or below the line, as in 10³ and H₂O.
#pragma once

#include "platform/text/string.h"

namespace varnock {

enum class TextHeight : BYTE { line, raised, lowered };

// By characters of their own, since lines have letters of one height only. Letters stay as they are.
CString atHeight(TextView text, TextHeight height);

}  // namespace varnock
