// Between the stored values of fields (fields/value_types.h), automation values and those of the query
// engine.
#pragma once

#include "database/engine/engine_value.h"
#include "fields/value_types.h"
#include "foundation/errors/error_number.h"
#include "platform/com/variant.h"

namespace varnock {

// Times 100 and back, by moving the point: 0.57 is 57, which a multiplication would miss.
double toEngineNumber(double value) noexcept;
double fromEngineNumber(double number) noexcept;

// False, with nothing written, for null and for a value that the type can't hold. `size` bounds a string,
// which loses its trailing blanks.
bool storeEngineValue(const QEValue& value, ValueType type, BYTE* place, DWORD size) noexcept;
// Null for no value, and for a missing date or time.
QEValue toEngineValue(const void* value, ValueType type);

// A value that can't be converted is null, and an error.
ErrorNumber variantToFieldValue(const VARIANT& value, void* buffer, ValueType type, DWORD size, bool& isNull);
// Empty for no value.
Variant fieldValueToVariant(const void* value, ValueType type);
ValueType variantTypeToValueType(VARTYPE type) noexcept;
// 0 for strings, which have the length of their field.
DWORD fieldValueTypeSize(ValueType type) noexcept;

// The day number of 30 December 1899, which is day 0 of automation dates.
inline constexpr LONG dayOfOleZero = 2415018;

struct OleMoment {
    LONG day;
    LONG seconds;
    LONG milliseconds = 0;
};
OleMoment oleDateToDateTimeMs(DATE date) noexcept;
// A missing date or time is 0.
DATE dayNumberToOleDate(LONG day) noexcept;
DATE secondsToOleTime(LONG seconds) noexcept;
DATE dateTimeToOleDate(LONG day, LONG seconds) noexcept;
// "2002/03/01 14:05:09.25"
CString formatOleDateTime(DATE date);

// Members that hosts call differ in what they make of early years. Day or seconds may be missing.
using MomentToVariant = Variant (*)(LONG day, LONG seconds);

// Whole numbers come as the byte, short or long that hosts know for the type, wherever they fit. Empty for no
// value, and for memos and pictures.
Variant storedValueToVariant(ValueType type, const void* value, MomentToVariant moment);

}  // namespace varnock
