#include "database/engine/value_conversions.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <limits>

#include "database/engine/engine_errors.h"
#include "fields/values/stored_parts.h"
#include "foundation/dates/day_numbers.h"
#include "platform/base/date_fields.h"
#include "platform/base/exact_number.h"
#include "platform/com/error_info.h"
#include "platform/text/characters.h"
#include "platform/text/code_page.h"

namespace varnock {

namespace {

template <class T>
bool putStored(BYTE* destination, T value) {
    std::memcpy(destination, &value, sizeof value);
    return true;
}

template <class T>
T storedAt(const void* source, std::size_t index = 0) {
    T value;
    std::memcpy(&value, static_cast<const BYTE*>(source) + index * sizeof value, sizeof value);
    return value;
}

template <class T>
bool storeWhole(const QEValue& value, BYTE* destination) {
    const double number =
        value.kind == QEValue::Kind::real ? std::nearbyint(value.real) : static_cast<double>(value.integer);
    const bool fits = number >= std::numeric_limits<T>::min() && number <= std::numeric_limits<T>::max();
    return fits && putStored(destination, static_cast<T>(number));
}

bool storeNumber(const QEValue& value, ValueType type, BYTE* destination) {
    switch (type) {
        case ValueType::int8s:
            return storeWhole<std::int8_t>(value, destination);
        case ValueType::int8u:
            return storeWhole<BYTE>(value, destination);
        case ValueType::int16s:
            return storeWhole<std::int16_t>(value, destination);
        case ValueType::int16u:
            return storeWhole<WORD>(value, destination);
        case ValueType::int32s:
            return storeWhole<LONG>(value, destination);
        case ValueType::int32u:
            return storeWhole<DWORD>(value, destination);
        case ValueType::number:
        case ValueType::currency:
            if (value.kind == QEValue::Kind::integer)
                return putStored(destination, hundredfoldOf(value.integer));
            // Rejects NaN, because it can't be sorted: it doesn't even equal itself.
            return !std::isnan(value.real) && putStored(destination, toEngineNumber(value.real));
        default:
            return false;
    }
}

bool storeMoment(const QEMoment& moment, ValueType type, BYTE* destination) {
    if (type == ValueType::time) return putStored(destination, LONG{moment.seconds});
    const LONG day = makeDayNumber(moment.year, moment.month, moment.day);
    if (day == noDay || (type != ValueType::date && type != ValueType::dateTime)) return false;
    if (type == ValueType::dateTime) putStored(destination + sizeof day, LONG{moment.seconds});
    return putStored(destination, day);
}

bool storeText(TextView text, BYTE* destination, DWORD size) {
    if (size < sizeof(char16_t)) return false;
    text = withoutTrailingBlanks(text.substr(0, size / sizeof(char16_t) - 1));
    const std::size_t bytes = text.size() * sizeof(char16_t);
    if (bytes > 0) std::memcpy(destination, text.data(), bytes);
    return putStored(destination + bytes, u'\0');
}

QEMoment momentOf(LONG day, LONG seconds) {
    const auto [year, month, dayOfMonth] = splitDayNumber(day);
    return {year, month, dayOfMonth, std::max(seconds, 0)};
}

double numberAt(const void* value, ValueType type) {
    switch (type) {
        case ValueType::int8s:
            return storedAt<std::int8_t>(value);
        case ValueType::int8u:
            return storedAt<BYTE>(value);
        case ValueType::int16s:
            return storedAt<std::int16_t>(value);
        case ValueType::int16u:
            return storedAt<WORD>(value);
        case ValueType::int32s:
            return storedAt<LONG>(value);
        case ValueType::int32u:
            return storedAt<DWORD>(value);
        default:
            return fromEngineNumber(storedAt<double>(value));
    }
}

// In the order of the value types.
constexpr VARTYPE variantTypes[] = {VT_I1,    VT_UI1,   VT_I2,    VT_UI2,  VT_I4,   VT_UI4,
                                    VT_R8,    VT_CY,    VT_BOOL,  VT_DATE, VT_DATE, VT_BSTR,
                                    VT_EMPTY, VT_EMPTY, VT_EMPTY, VT_DATE};

VARTYPE variantTypeOf(ValueType type) {
    return type <= ValueType::dateTime ? variantTypes[static_cast<DWORD>(type)] : VT_EMPTY;
}

HRESULT engineValueOf(Variant& value, ValueType type, QEValue& converted) {
    if (type == ValueType::string && value.vt == VT_DATE) value = Variant(formatOleDateTime(value.date));
    const VARTYPE wanted = isNumericType(type) ? VT_R8 : variantTypeOf(type);
    if (const HRESULT result = variantChangeType(value, value, 0, wanted); failed(result)) return result;
    if (wanted == VT_R8) converted = QEValue::ofReal(value.r8);
    if (wanted == VT_BOOL) converted = QEValue::ofBoolean(value.boolean != 0);
    if (wanted == VT_BSTR) converted = QEValue::ofText(value.textView());
    if (wanted == VT_DATE && isAutomationDate(value.date)) {
        const OleMoment at = oleDateToDateTimeMs(value.date);
        converted = QEValue::ofMoment(QEValue::Kind::dateTime, momentOf(at.day, at.seconds));
    }
    return S_OK;
}

// Returns the byte, short or long that hosts expect for the type, or a larger type if the value doesn't fit.
Variant wholeNumberToVariant(ValueType type, std::int64_t value) {
    const bool isByte = type == ValueType::int8s || type == ValueType::int8u;
    const bool isShort = isByte || type == ValueType::int16s || type == ValueType::int16u;
    if (isByte && std::in_range<BYTE>(value)) {
        Variant byte;
        byte.vt = VT_UI1;
        byte.ui1 = static_cast<BYTE>(value);
        return byte;
    }
    if (isShort && std::in_range<std::int16_t>(value)) return Variant(static_cast<std::int16_t>(value));
    if (std::in_range<LONG>(value)) return Variant(static_cast<LONG>(value));
    return Variant(static_cast<double>(value));
}

}  // namespace

double toEngineNumber(double value) noexcept {
    // Tries a faster way first, which is exact for up to four decimals. Adding and subtracting `rounder`
    // rounds faster than a function call.
    constexpr double rounder = 0x1.8p52;
    if (std::abs(value) < 1e11) {
        const double whole = value * 1e4 + rounder - rounder;
        if (whole / 1e4 == value) return whole / 100;
    }
    return withPointMoved(value, 2);
}

double fromEngineNumber(double number) noexcept {
    if (std::abs(number) >= exactLimit * 100) {
        const double whole = std::round(number / 100);
        if (!standsForSeveral(number)) return whole;
        // Also tries the neighbouring numbers, because the last bit may have been lost in rounding.
        for (const double one : {whole, std::nextafter(whole, -HUGE_VAL), std::nextafter(whole, HUGE_VAL)}) {
            if (toEngineNumber(one) == number) return one;
        }
        return whole;
    }
    return roundToExactDigits(roundToExactDigits(number) / 100) + 0.0;  // turns -0 into 0
}

bool storeEngineValue(const QEValue& value, ValueType type, BYTE* destination, DWORD size) noexcept {
    switch (value.kind) {
        case QEValue::Kind::integer:
        case QEValue::Kind::real:
            return storeNumber(value, type, destination);
        case QEValue::Kind::boolean:
            return type == ValueType::boolean &&
                   putStored(destination, static_cast<WORD>(value.integer != 0));
        case QEValue::Kind::date:
        case QEValue::Kind::time:
        case QEValue::Kind::dateTime:
            return storeMoment(value.moment, type, destination);
        case QEValue::Kind::text:
            return type == ValueType::string && storeText(value.text, destination, size);
        default:
            return false;
    }
}

QEValue toEngineValue(const void* value, ValueType type) {
    if (!value) return {};
    if (isNumericType(type)) {
        const double number = numberAt(value, type);
        const bool isWhole = number == std::trunc(number) && std::abs(number) < 0x1p63;
        return isWhole ? QEValue::ofInteger(static_cast<std::int64_t>(number)) : QEValue::ofReal(number);
    }
    if (type == ValueType::boolean) return QEValue::ofBoolean(storedAt<WORD>(value) != 0);
    if (plainType(type) == ValueType::string) return QEValue::ofText(static_cast<const char16_t*>(value));
    if (type != ValueType::date && type != ValueType::time && type != ValueType::dateTime) return {};
    const LONG first = storedAt<LONG>(value);
    if (first < 0) return {};
    if (type == ValueType::time) return QEValue::ofMoment(QEValue::Kind::time, {.seconds = first});
    if (type == ValueType::date) return QEValue::ofMoment(QEValue::Kind::date, momentOf(first, 0));
    return QEValue::ofMoment(QEValue::Kind::dateTime, momentOf(first, storedAt<LONG>(value, 1)));
}

ErrorNumber variantToFieldValue(const VARIANT& value, void* buffer, ValueType type, DWORD size,
                                bool& isNull) {
    isNull = true;
    Variant own;
    HRESULT result = variantCopyIndirect(own, value);
    if (succeeded(result) && (own.vt == VT_EMPTY || own.vt == VT_NULL)) return errors::none;
    // Converts "true" to 1, as in databases, because automation would make it -1.
    if (own.vt == VT_BOOL && isNumericType(type)) own = Variant(LONG{own.boolean != 0});
    QEValue converted;
    if (succeeded(result)) result = engineValueOf(own, type, converted);
    if (succeeded(result) && size >= storedLength(type) &&
        storeEngineValue(converted, type, static_cast<BYTE*>(buffer), size)) {
        isNull = false;
        return errors::none;
    }
    setErrorInfo(nullptr);
    return reportQueryEngineError(failed(result) ? result : DISP_E_OVERFLOW);
}

Variant fieldValueToVariant(const void* value, ValueType type) {
    if (!value) return {};
    if (isNumericType(type)) {
        Variant number(numberAt(value, type));
        // Leaves the number as a double if it is too large for the type, as amounts of currency may be.
        variantChangeType(number, number, 0, variantTypeOf(type));
        return number;
    }
    switch (type) {
        case ValueType::boolean:
            return Variant(storedAt<WORD>(value) != 0);
        case ValueType::date:
            return Variant::fromDate(dayNumberToOleDate(storedAt<LONG>(value)));
        case ValueType::time:
            return Variant::fromDate(secondsToOleTime(storedAt<LONG>(value)));
        case ValueType::dateTime:
            return Variant::fromDate(dateTimeToOleDate(storedAt<LONG>(value), storedAt<LONG>(value, 1)));
        case ValueType::string:
            return Variant(static_cast<const char16_t*>(value));
        default:
            return {};
    }
}

ValueType variantTypeToValueType(VARTYPE type) noexcept {
    type &= static_cast<VARTYPE>(~VT_BYREF);
    if (type == VT_DATE) return ValueType::dateTime;
    if (type == VT_DECIMAL || type == VT_I8 || type == VT_UI8) return ValueType::number;
    const auto* found = std::ranges::find(variantTypes, type);
    return type == VT_EMPTY || found == std::end(variantTypes) ? ValueType::none
                                                               : static_cast<ValueType>(found - variantTypes);
}

DWORD fieldValueTypeSize(ValueType type) noexcept {
    return type == ValueType::persistentMemo ? maxStringLength : storedLength(type);
}

OleMoment oleDateToDateTimeMs(DATE date) noexcept {
    if (!isAutomationDate(date)) return {noDay, noTime};
    // Before day 0, the whole part of a date counts backwards, but its fraction is still the time since
    // midnight.
    const double wholeDays = std::trunc(date);
    const std::int64_t milliseconds = std::llround(std::abs(date - wholeDays) * secondsPerDay * 1000);
    const auto seconds = static_cast<LONG>(milliseconds / 1000);
    const std::optional<DateFields> day = fieldsFromDate(wholeDays);
    if (!day) return {noDay, noTime};
    return {makeDayNumber(day->year, day->month, day->day) + seconds / secondsPerDay, seconds % secondsPerDay,
            static_cast<LONG>(milliseconds % 1000)};
}

DATE dayNumberToOleDate(LONG day) noexcept {
    if (day == noDay) return 0;
    if (day >= dayOfOleZero) return day - dayOfOleZero;
    const auto [year, month, dayOfMonth] = splitDayNumber(day);
    return dateFromFields({year, month, dayOfMonth}).value_or(0);
}

DATE secondsToOleTime(LONG seconds) noexcept {
    return seconds == noTime ? 0 : secondsToDayFraction(seconds);
}

DATE dateTimeToOleDate(LONG day, LONG seconds) noexcept {
    const DATE date = dayNumberToOleDate(day);
    return date >= 0 ? date + secondsToOleTime(seconds) : date - secondsToOleTime(seconds);
}

CString formatOleDateTime(DATE date) {
    const OleMoment at = oleDateToDateTimeMs(date);
    if (at.day == noDay) return {};
    const QEMoment moment = momentOf(at.day, at.seconds);
    char text[64];
    std::snprintf(text, sizeof text, "%04d/%02d/%02d %02d:%02d:%02d.%02d", moment.year, moment.month,
                  moment.day, at.seconds / 3600, at.seconds / 60 % 60, at.seconds % 60, at.milliseconds / 10);
    return fromUtf8(text);
}

Variant storedValueToVariant(ValueType type, const void* value, MomentToVariant moment) {
    if (!value) return {};
    switch (type) {
        case ValueType::int8s:
        case ValueType::int8u:
        case ValueType::int16s:
        case ValueType::int16u:
        case ValueType::int32s:
        case ValueType::int32u:
            return wholeNumberToVariant(type, readStoredInteger(type, value).value);
        case ValueType::number:
        case ValueType::currency:
            return Variant(fromEngineNumber(storedAt<double>(value)));
        case ValueType::boolean:
            return Variant(storedAt<WORD>(value) != 0);
        case ValueType::date:
            return moment(storedAt<LONG>(value), noTime);
        case ValueType::time:
            return moment(noDay, storedAt<LONG>(value));
        case ValueType::dateTime:
            return moment(storedAt<LONG>(value), storedAt<LONG>(value, 1));
        case ValueType::string:
            return Variant(static_cast<const char16_t*>(value));
        default:
            return {};
    }
}

}  // namespace varnock
