// Values as they are written into formula texts.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

enum class LiteralForm { first = 1, basic = 2, search = 3 };

bool formatValueAsFormulaLiteral(ValueType type, const void* value, LiteralForm form, CString& text);

}  // namespace varnock
