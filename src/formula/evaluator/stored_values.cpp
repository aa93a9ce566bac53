/*
 * Converts between the raw bytes of a field and formula values, in both directions. Formulas hold
 * numbers at a hundred times their plain size, so the integer types are multiplied by 100 on
 * reading and divided by 100 on writing, while number and currency columns already hold the scaled
 * double and are copied unchanged. Both functions choose the layout by the type alone and agree on
 * it, so bytes filled by storeValue can be read again by readStoredValue with the same type.
 */
#include "formula/evaluator/stored_values.h"

#include <cassert>
#include <cstring>
#include <limits>

#include "fields/values/stored_parts.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/collections.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// `data` must not point into `bytes`, because the resize can move the vector's memory before the
// copy.
void append(std::vector<BYTE>& bytes, const void* data, std::size_t size) {
    const std::size_t end = bytes.size();
    bytes.resize(end + size);
    if (size > 0) std::memcpy(bytes.data() + end, data, size);
}

template <class T>
ErrorNumber storeWhole(std::vector<BYTE>& bytes, double plain) {
    // Written as a negated test so that NaN, for which both comparisons are false, also counts as
    // an overflow. The test must come before the cast, which is undefined for a double outside the
    // range of T. It looks at the unrounded number: 127.5 already overflows an int8s.
    if (!(plain >= std::numeric_limits<T>::min() && plain <= std::numeric_limits<T>::max())) {
        return evaluationErrors::numericOverflow;
    }
    // The cast cuts off, toward zero, a fraction that is still there after wholeIfNear.
    const auto whole = static_cast<T>(wholeIfNear(plain));
    append(bytes, &whole, sizeof whole);
    return errors::none;
}

// Shortens a column's text to the length that a string in formulas can have. SQL conditions for SQLite do the
// same, so that they select the same records.
TextView beginningOf(TextView text) noexcept {
    constexpr std::size_t room = maxTextLength;
    if (text.size() <= room) return text;
    // If the last unit that fits is a high surrogate, its other half would be cut off, so one unit
    // less is kept; the bool counts as 1 in the subtraction. A text that fits keeps its trailing
    // blanks, as it has returned above.
    return withoutTrailingBlanks(text.substr(0, room - isHighSurrogate(text[room - 1])));
}

}  // namespace

// Strings and memos must end with a null character, since no length is passed. If the type isn't
// supported, `value` stays unchanged.
ErrorNumber readStoredValue(ValueType type, const void* stored, FLValue& value) {
    assert(stored);
    switch (type) {
        case ValueType::number:
            value = FLValue::number(readStored<double>(stored));
            break;
        case ValueType::currency:
            value = FLValue::currency(readStored<double>(stored));
            break;
        case ValueType::int8s:
            // A stored 12 becomes 1200. The factor is a double, so that large 32-bit numbers don't
            // overflow in the multiplication.
            value = FLValue::number(readStored<std::int8_t>(stored) * 100.0);
            break;
        case ValueType::int8u:
            value = FLValue::number(readStored<std::uint8_t>(stored) * 100.0);
            break;
        case ValueType::int16s:
            value = FLValue::number(readStored<std::int16_t>(stored) * 100.0);
            break;
        case ValueType::int16u:
            value = FLValue::number(readStored<std::uint16_t>(stored) * 100.0);
            break;
        case ValueType::int32s:
            value = FLValue::number(readStored<std::int32_t>(stored) * 100.0);
            break;
        case ValueType::int32u:
            value = FLValue::number(readStored<std::uint32_t>(stored) * 100.0);
            break;
        case ValueType::boolean:
            value = FLValue::boolean(readStored<std::uint16_t>(stored) != 0);
            break;
        case ValueType::date:
            value = FLValue::date(readStored<LONG>(stored));
            break;
        case ValueType::time:
            value = FLValue::time(readStored<LONG>(stored));
            break;
        case ValueType::dateTime:
            value = FLValue::dateTime(readStored<LONG>(stored), readStored<LONG>(stored, 1));
            break;
        case ValueType::string:
        case ValueType::transientMemo:
        case ValueType::persistentMemo:
            value = FLValue::string(beginningOf(static_cast<const char16_t*>(stored)));
            break;
        default:
            return evaluationErrors::badCode;
    }
    return errors::none;
}

// Whenever this fails, `stored` is left empty, because nothing is appended before the checks have
// passed.
ErrorNumber storeValue(ValueType type, const FLValue& value, std::vector<BYTE>& stored) {
    stored.clear();
    // The types for dates, times and booleans have no further check of the kind, so the caller
    // must pair them with a matching value.
    if (isNumericType(type) != value.isNumeric()) return evaluationErrors::badCode;
    const double number = value.isNumeric() ? value.engineNumber() : 0;
    const auto add = [&](auto part) { append(stored, &part, sizeof part); };
    switch (type) {
        case ValueType::int8s:
            return storeWhole<std::int8_t>(stored, number / 100);
        case ValueType::int8u:
            return storeWhole<std::uint8_t>(stored, number / 100);
        case ValueType::int16s:
            return storeWhole<std::int16_t>(stored, number / 100);
        case ValueType::int16u:
            return storeWhole<std::uint16_t>(stored, number / 100);
        case ValueType::int32s:
            return storeWhole<std::int32_t>(stored, number / 100);
        case ValueType::int32u:
            return storeWhole<std::uint32_t>(stored, number / 100);
        case ValueType::number:
        case ValueType::currency:
            add(number);
            break;
        case ValueType::boolean:
            // Booleans take two bytes, as readStoredValue expects, hence the cast to WORD.
            add(static_cast<WORD>(value.truth()));
            break;
        case ValueType::date:
            add(value.day());
            break;
        case ValueType::time:
            add(value.seconds());
            break;
        case ValueType::dateTime:
            add(value.day());
            add(value.seconds());
            break;
        case ValueType::string:
        case ValueType::transientMemo:
        case ValueType::persistentMemo:
            if (value.kind() != FLValueKind::string) return evaluationErrors::badCode;
            // The extra unit is the terminating null, by which the reader finds the end. An empty
            // string therefore takes two bytes.
            append(stored, value.text().c_str(),
                   (static_cast<std::size_t>(value.text().length()) + 1) * sizeof(char16_t));
            break;
        default:
            return evaluationErrors::badCode;
    }
    return errors::none;
}

}  // namespace varnock
