// Converts values to literals in formulas.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

// How literals call functions: `plain` ones call Date, Time or DateTime, all others CDate, CTime or
// CDateTime. `first` is for the Varnock syntax. `basic` is for Basic, which has no currency sign, so amounts
// of money call CCur.
enum class LiteralForm { plain = 0, first = 1, basic = 2 };

// Writes texts without quotes. Returns false, and changes nothing, if the type has no literals.
bool formatValueAsFormulaLiteral(ValueType type, const void* value, LiteralForm form, CString& text);

}  // namespace varnock
