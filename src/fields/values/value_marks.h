// Numbers and dates would be read as others without their ends: where they don't fit, marks stand for them.
#pragma once

#include "fields/value_types.h"
#include "platform/text/string.h"

namespace varnock {

class CZDrawContext;
class RDFieldFormatInstance;

// False for values whose beginning tells enough, and for numbers whose format lets them lose digits. Times
// are cut: in older report files, their fields are often as narrow as the locale that they were made under
// allowed.
bool staysWhole(ValueType type, const RDFieldFormatInstance& format);

// For a line in the selected font. What lacks less room than the empty edges of its letters has lost nothing,
// and another printer may measure that much wider.
bool needsMarks(CZDrawContext& context, LONG width, LONG room);
// As many marks as fit in the selected font.
CString valueMarks(CZDrawContext& context, LONG room);
// What stands for a value's text in the selected font; empty where it fits. Dates and times may go on in a
// second line.
CString marksFor(CZDrawContext& context, const CString& text, ValueType type, SIZE room);

}  // namespace varnock
