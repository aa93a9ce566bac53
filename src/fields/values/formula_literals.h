// Converts values to literals in formulas.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

// How a literal is written. `plain` writes a date as Date (...), the others as CDate (...), and times
// likewise. `first` is for the Varnock syntax. `basic` is for Basic, which has no currency sign, so it writes
// amounts of money as CCur (...).
enum class LiteralForm { plain = 0, first = 1, basic = 2 };

// Writes texts without quotes. Returns false, and changes nothing, if the type has no literals.
bool formatValueAsFormulaLiteral(ValueType type, const void* value, LiteralForm form, CString& text);

}  // namespace varnock
