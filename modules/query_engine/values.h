// The conversion of database values to the form in which a report reads them. Sorts and conditions use it
// too.
#pragma once

#include <optional>
#include <string_view>

#include "database/engine/engine_value.h"
#include "fields/value_types.h"

namespace varnock::engine {

// The maximum length of a text in a row, in bytes: about 45 pages. Lists of longer texts would be slow and
// need much memory for each page. Conditions see only as much of a text as formulas do, which is
// `maxStringLength`.
inline constexpr DWORD maxColumnTextLength = 1 << 19;

// Returns the length in bytes at which a column's texts are cut when rows are read.
constexpr DWORD lengthInRows(ValueType type, DWORD length) {
    const bool isUnlimited = isMemoType(type) || (type == ValueType::string && length == maxStringLength);
    return isUnlimited ? maxColumnTextLength : length;
}

// The first moment of the calendar. It also stands for minus infinity, and some programs store it for "no
// beginning".
inline constexpr QEMoment firstMoment{1, 1, 1};

// Converts the value in place, or makes it null if that isn't possible. `length` is the length of a string
// field.
void convertValue(QEValue& value, ValueType type, DWORD length);

// Decodes UTF-8 into `text`. Invalid bytes become U+FFFD.
void assignUtf8(std::u16string& text, std::string_view bytes);
// Stores an integer if the number fits, otherwise a real number, or null if the text is not a number.
void parseNumber(std::string_view text, QEValue& value);
// Whether the text is a code such as "007" or "+49", which would lose a part as a number.
bool isCode(TextView text);

CString integerText(std::int64_t value);
// Returns the shortest text that converts back to the same number.
CString realText(double value);
// Returns "2002-03-01", "14:05:09" or both, depending on the value's kind.
CString isoText(const QEValue& value, bool withFraction = false);

// Returns the moment that is `seconds` later, or none if it is outside the years 1 to 9999.
std::optional<QEMoment> momentAfter(const QEMoment& moment, int seconds);

}  // namespace varnock::engine
