// Raw values of fields (fields/value_types.h): their one order, and what stands in for a missing one. A null
// pointer is a null value. Numbers may lie at any address, texts at even ones.
#pragma once

#include <span>
#include <vector>

#include "fields/value_types.h"
#include "foundation/errors/error_number.h"
#include "rows/values/text_order.h"

namespace varnock {

enum class QVSortDirection : LONG;

constexpr bool isStringOrMemoValueType(ValueType type) {
    return type == ValueType::string || isMemoType(type);
}
// Records don't hold such values themselves.
constexpr bool isMemoOrBlobType(ValueType type) {
    return isMemoType(type) || isBlobType(type);
}

inline TextView textOfValue(const void* value) noexcept {
    return static_cast<const char16_t*>(value);
}
// With the closing zero of a text; 0 for blobs and pictures.
DWORD sizeOfValue(ValueType type, const void* value) noexcept;

// Engine numbers as integers that order as they do, and are the same for equal ones. What is no number is the
// least.
std::int64_t rankOfNumber(double number) noexcept;

// The engine number, which is the value times 100; 0 for what is no number.
double fieldValueToDouble(ValueType type, const void* value) noexcept;

// The condition under which only the same values are equal: to the second for a date with its time.
constexpr LONG exactCondition(ValueType type) {
    return type == ValueType::dateTime ? 8 : 0;
}

// -1, 0 or 1. Nulls come first, then what is not a number, then all else; a descending direction turns all
// of that round. `condition` is a group's: the period of dates and times, the kind of change of booleans.
// Blobs are all equal.
int compareFieldValues(const void* first, const void* second, ValueType type, LONG condition,
                       QVSortDirection direction, TextOrder texts);
// Ascending, under `exactCondition(type)`.
int compareFieldValues(const void* first, const void* second, ValueType type, TextOrder texts);
// Conditions above 0 are no order: -1 says that a new group begins between the two.
int compareBooleansByCondition(WORD first, WORD second, LONG condition) noexcept;

// Bytes that order under memcmp as the values do under `compareFieldValues`, and are the same for equal
// ones. No key is the beginning of another, so those of several values can follow each other. Booleans are
// ordered by their value, whatever the condition.
void appendSortKey(std::vector<BYTE>& key, const void* value, ValueType type, LONG condition,
                   QVSortDirection direction, TextSortKeys& texts);

// Zero, false, the empty text, no date or no time; empty for blobs and pictures. The bytes are never freed.
std::span<const BYTE> getNullReplacementValue(ValueType type) noexcept;

// Which nulls a report turns into defaults.
struct NullConversion {
    bool databaseNulls = false;
    bool otherNulls = false;

    // What is read in place of a null of a field that records hold; none when it stays null.
    const void* replacementInRecord(FieldKind kind, ValueType type) const noexcept;
    // As `replacementInRecord`, for parameters, running totals and all that is computed while printing.
    const void* otherReplacement(ValueType type) const noexcept;

    friend bool operator==(NullConversion, NullConversion) = default;
};

}  // namespace varnock
