// Raw values of fields (fields/value_types.h): their order, and the defaults that replace nulls. A null
// pointer is a null value. Numbers may be at any address, texts only at even ones.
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
// Whether records store values of this type outside their images.
constexpr bool isMemoOrBlobType(ValueType type) {
    return isMemoType(type) || isBlobType(type);
}

inline TextView textOfValue(const void* value) noexcept {
    return static_cast<const char16_t*>(value);
}
// Returns the size in bytes, including the terminating zero of a text; 0 for blobs and pictures.
DWORD sizeOfValue(ValueType type, const void* value) noexcept;

// Converts engine numbers to integers that sort like them, and that are the same for equal numbers. NaN
// becomes the lowest integer.
std::int64_t rankOfNumber(double number) noexcept;

// Returns a number as an engine number, which is its value times 100; 0 for other types.
double fieldValueToDouble(ValueType type, const void* value) noexcept;

// Returns the group condition under which only identical values are equal, such as "for each second" for
// date-times.
constexpr LONG exactCondition(ValueType type) {
    return type == ValueType::dateTime ? 8 : 0;
}

// Returns -1, 0 or 1. Nulls come first, then NaN, then all others; a descending direction reverses all of
// that. `condition` is that of a group: the period of dates and times, or for booleans where a new group
// begins. Blobs are all equal.
int compareFieldValues(const void* first, const void* second, ValueType type, LONG condition,
                       QVSortDirection direction, TextOrder texts);
// Compares the values themselves, rather than the periods in which they lie, in ascending order.
int compareFieldValues(const void* first, const void* second, ValueType type, TextOrder texts);
// Returns -1, 0 or 1 if `condition` is 0. Other conditions, such as "change to Yes", only tell where a group
// begins: returns -1 if one begins with the second value, otherwise 0.
int compareBooleansByCondition(WORD first, WORD second, LONG condition) noexcept;

// Appends bytes that memcmp orders as `compareFieldValues` orders the values. No key is the beginning of
// another one, so keys of several values can be joined. Booleans are ordered by their value, whatever the
// condition.
void appendSortKey(std::vector<BYTE>& key, const void* value, ValueType type, LONG condition,
                   QVSortDirection direction, TextSortKeys& texts);

// Returns the default that can replace a null: zero, false, an empty text, no date or no time; empty for
// blobs and pictures. The bytes are never freed.
std::span<const BYTE> getNullReplacementValue(ValueType type) noexcept;

// Which nulls a report converts to default values.
struct NullConversion {
    bool databaseNulls = false;
    bool otherNulls = false;

    // Returns the default that replaces a null in a record, or null if it isn't converted.
    const void* replacementInRecord(FieldKind kind, ValueType type) const noexcept;
    // Like `replacementInRecord`, but for parameters, running totals and all that is computed while printing.
    const void* otherReplacement(ValueType type) const noexcept;

    friend bool operator==(NullConversion, NullConversion) = default;
};

}  // namespace varnock
