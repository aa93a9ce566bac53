// Reads values from what users type, and from literals of formulas.
#pragma once

#include "fields/value_types.h"
#include "fields/values/value_copy.h"
#include "platform/text/string.h"

namespace varnock {

class RDFieldDefinition;

// Each answers no value, and ok false, for a text that isn't one of the type. A missing date or time is a
// value. Strings are cut to `length` characters; 0 keeps them whole.
ValueCopy parseValueFromText(ValueType type, DWORD length, TextView text, bool* ok = nullptr);
ValueCopy parseValueForField(const RDFieldDefinition* field, TextView text, bool* ok = nullptr);
inline ValueCopy parseValueForType(ValueType type, TextView text, bool* ok = nullptr) {
    return parseValueFromText(type, 0, text, ok);
}
// Dates and times as formatValueAsFormulaLiteral writes them, or as users see them.
ValueCopy parseFormulaLiteralValue(ValueType type, TextView text, bool* ok = nullptr);

// Takes symbols and separators out of a number, and makes the point of its decimals ".". `badIndex` becomes
// the place of the first character that no number has, or -1.
CString normalizeNumberText(TextView text, bool isCurrency, LONG* badIndex = nullptr);

// As the default format of truth values writes them.
void getBooleanWords(CString& trueWord, CString& falseWord);

}  // namespace varnock
