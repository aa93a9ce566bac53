// Converts values to literals in formulas.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

// `plain` literals call Date, Time and DateTime. Those for formulas in the Varnock syntax (`first`) and in
// Basic call CDate, CTime and CDateTime. Basic has no currency sign, so its literals call CCur.
enum class LiteralForm { plain = 0, first = 1, basic = 2 };

// Writes texts without quotes. Returns false, and changes nothing, if the type has no literals.
bool formatValueAsFormulaLiteral(ValueType type, const void* value, LiteralForm form, CString& text);

}  // namespace varnock
