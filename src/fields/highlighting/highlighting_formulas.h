// Converts highlighting rules to formulas.
#pragma once

#include "platform/base/types.h"
#include "platform/text/string.h"

namespace varnock {

class HighlightingItem;

// Returns the rule's test as formula text, such as "CurrentFieldValue in 1 to 5".
CString buildConditionText(const HighlightingItem& rule);

CString colourToFormulaText(COLORREF colour, bool& isDefault);

}  // namespace varnock
