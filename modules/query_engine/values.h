// The one conversion of what a database holds into what a report reads. Sorts and conditions use it too.
#pragma once

#include <optional>
#include <string_view>

#include "database/engine/engine_value.h"
#include "fields/value_types.h"

namespace varnock::engine {

// Of a text in rows, in bytes: some 45 pages. Lists of longer ones would take long, and much memory for each
// page. Conditions see no more of a text than formulas do, which is `longestStringLength`.
inline constexpr DWORD longestColumnText = 1 << 19;

// At which length rows have the texts of a column cut.
constexpr DWORD lengthInRows(ValueType type, DWORD length) {
    const bool isUnlimited = isMemoType(type) || (type == ValueType::string && length == longestStringLength);
    return isUnlimited ? longestColumnText : length;
}

// As infinite moments and programs' words for "ever" come.
inline constexpr QEMoment firstMoment{1, 1, 1};

// In place; null when the value can't be converted. `length` is that of a string field.
void convertValue(QEValue& value, ValueType type, DWORD length);

// Bytes that are no UTF-8 become U+FFFD.
void assignUtf8(std::u16string& text, std::string_view bytes);
// An integer where it fits, else a real number; null for what is no number.
void parseNumber(std::string_view text, QEValue& value);
// Whether a number would lose a part of the text, as of "007" or "+49".
bool isCode(TextView text);

CString integerText(std::int64_t value);
// The shortest text that gives the number again.
CString realText(double value);
// "2002-03-01", "14:05:09" or both, by the value's kind.
CString isoText(const QEValue& value, bool withFraction = false);

// The moment that many seconds later; none behind the year 9999.
std::optional<QEMoment> momentAfter(const QEMoment& moment, int seconds);

}  // namespace varnock::engine
