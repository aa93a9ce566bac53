// Reads values from texts that users type, and from literals of formulas.
#pragma once

#include "fields/value_types.h"
#include "fields/values/value_copy.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldDefinition;

// Convert a text to a value. If the text doesn't fit the type, return no value and set `ok` to false. A
// missing date, such as 0/0/0, is a value. Strings are cut to `length` characters; 0 means no limit.
ValueCopy parseValueFromText(ValueType type, DWORD length, TextView text, bool* ok = nullptr);
ValueCopy parseValueForField(const RDFieldDefinition* field, TextView text, bool* ok = nullptr);
inline ValueCopy parseValueForType(ValueType type, TextView text, bool* ok = nullptr) {
    return parseValueFromText(type, 0, text, ok);
}
// Reads a date or time, either as formatValueAsFormulaLiteral writes it or as users see it.
ValueCopy parseFormulaLiteralValue(ValueType type, TextView text, bool* ok = nullptr);

// Removes symbols and separators from a number, and changes its decimal symbol to ".". Sets `badIndex` to the
// position of the first character that isn't allowed in numbers, or to -1.
CString normalizeNumberText(TextView text, bool isCurrency, LONG* badIndex = nullptr);

// Gets the words for true and false from the default format.
void getBooleanWords(CString& trueWord, CString& falseWord);

}  // namespace varnock
