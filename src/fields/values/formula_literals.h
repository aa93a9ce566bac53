// Values as they are written into formula texts.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

// Plain literals call Date, Time and DateTime, the others CDate and its kin. Basic has no sign for money.
enum class LiteralForm { plain = 0, first = 1, basic = 2 };

// Texts come without quotes. False, and no change, for values that have no literal.
bool formatValueAsFormulaLiteral(ValueType type, const void* value, LiteralForm form, CString& text);

}  // namespace varnock
