// Converts between the stored values of fields (fields/value_types.h), automation values and values of the
// query engine.
#pragma once

#include "database/engine/engine_value.h"
#include "fields/value_types.h"
#include "foundation/errors/error_number.h"
#include "platform/com/variant.h"

namespace varnock {

// Returns the number times 100, as records store it. Moves the decimal point, because a multiplication of
// 0.57 wouldn't return exactly 57. `fromEngineNumber` divides by 100.
double toEngineNumber(double value) noexcept;
double fromEngineNumber(double number) noexcept;

// Writes the value in the stored form of the type. Returns false and writes nothing if it is null or doesn't
// fit the type. Strings are cut to `size` bytes and lose their trailing spaces.
bool storeEngineValue(const QEValue& value, ValueType type, BYTE* destination, DWORD size) noexcept;
// Returns a null value if `value` is null or points to a missing date or time.
QEValue toEngineValue(const void* value, ValueType type);

// Writes the value in the stored form of the type. If it can't be converted, sets `isNull` and fails.
ErrorNumber variantToFieldValue(const VARIANT& value, void* buffer, ValueType type, DWORD size, bool& isNull);
// Returns an empty variant if `value` is null.
Variant fieldValueToVariant(const void* value, ValueType type);
ValueType variantTypeToValueType(VARTYPE type) noexcept;
// Returns 0 for strings, whose length depends on the field.
DWORD fieldValueTypeSize(ValueType type) noexcept;

// The day number of 30 December 1899, which is day 0 of automation dates.
inline constexpr LONG dayOfOleZero = 2415018;

struct OleMoment {
    LONG day;
    LONG seconds;
    LONG milliseconds = 0;
};
OleMoment oleDateToDateTimeMs(DATE date) noexcept;
// This and the next two functions return 0 for a missing date or time.
DATE dayNumberToOleDate(LONG day) noexcept;
DATE secondsToOleTime(LONG seconds) noexcept;
DATE dateTimeToOleDate(LONG day, LONG seconds) noexcept;
// Returns a text such as "2002/03/01 14:05:09.25".
CString formatOleDateTime(DATE date);

// Converts a date, a time or both for a host. Missing parts are `noDay` and `noTime`. Callers of
// `storedValueToVariant` pass their own function, because they convert years before 100 differently.
using MomentToVariant = Variant (*)(LONG day, LONG seconds);

// Returns whole numbers as the byte, short or long that hosts expect for the type, if they fit. Returns an
// empty variant if `value` is null, and for memos and pictures.
Variant storedValueToVariant(ValueType type, const void* value, MomentToVariant moment);

}  // namespace varnock
