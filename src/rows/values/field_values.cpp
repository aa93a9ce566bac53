#include "rows/values/field_values.h"

#include <bit>
#include <cassert>
#include <cmath>
#include <limits>

#include "fields/definitions/field_definition.h"
#include "fields/values/stored_parts.h"
#include "foundation/dates/date_periods.h"
#include "model/groups/group_options.h"
#include "platform/base/byte_order.h"
#include "platform/base/exact_number.h"

namespace varnock {

namespace {

// Returns the period for a group's condition on times. The condition is a `TimePeriod` or, as for date-times,
// a precision code (foundation/dates/date_periods.h).
TimePeriod periodOfTimes(LONG condition) noexcept {
    const bool isOwnNumber = condition >= 0 && condition <= static_cast<LONG>(TimePeriod::halfDay);
    return isOwnNumber ? static_cast<TimePeriod>(condition) : timePrecisionFromCode(condition);
}

std::int64_t rankOfDateTime(const void* value, LONG condition) noexcept {
    const auto day = readStored<LONG>(value);
    if (condition < exactCondition(ValueType::dateTime))
        return periodNumber(day, datePrecisionFromCode(condition));
    const LONG time = timePeriodNumber(readStored<LONG>(value, 1), timePrecisionFromCode(condition));
    return (std::int64_t{day} << 32) + (std::int64_t{time} - std::numeric_limits<LONG>::min());
}

// Returns a number that sorts like `value`, which must not be a text. Comparisons and sort keys both use it.
std::int64_t rankOfValue(const void* value, ValueType type, LONG condition) noexcept {
    assert(!isStringOrMemoValueType(type));
    switch (type) {
        case ValueType::number:
        case ValueType::currency:
            return rankOfNumber(readStored<double>(value));
        case ValueType::boolean:
            return readStored<std::int16_t>(value);
        case ValueType::date:
            return periodNumber(readStored<LONG>(value), datePrecisionFromCode(condition));
        case ValueType::time:
            return timePeriodNumber(readStored<LONG>(value), periodOfTimes(condition));
        case ValueType::dateTime:
            return rankOfDateTime(value, condition);
        default:
            return isIntegerType(type) ? readStoredInteger(type, value).value : 0;
    }
}

// Appends the rank without the upper bytes that values of the type don't need.
void appendRank(std::vector<BYTE>& key, std::int64_t rank, ValueType type) {
    const bool isWide = storedLength(type) == sizeof rank;
    const std::size_t width = isWide ? sizeof rank : storedLength(type) + 1;
    BYTE bytes[sizeof rank];
    storeBig(bytes, static_cast<std::uint64_t>(rank) + (std::uint64_t{1} << (8 * width - 1)));
    key.insert(key.end(), std::end(bytes) - width, std::end(bytes));
}

}  // namespace

DWORD sizeOfValue(ValueType type, const void* value) noexcept {
    if (!isStringOrMemoValueType(type)) return storedLength(type);
    return static_cast<DWORD>((textOfValue(value).size() + 1) * sizeof(char16_t));
}

std::int64_t rankOfNumber(double number) noexcept {
    if (std::isnan(number)) return std::numeric_limits<std::int64_t>::min();
    const auto size = std::bit_cast<std::int64_t>(std::abs(comparedHundredfold(number)));
    return number < 0 ? -size : size;
}

double fieldValueToDouble(ValueType type, const void* value) noexcept {
    if (isIntegerType(type)) return static_cast<double>(readStoredInteger(type, value).value) * 100;
    return isNumericType(type) ? readStored<double>(value) : 0;
}

int compareBooleansByCondition(WORD first, WORD second, LONG condition) noexcept {
    const bool was = first != 0;
    const bool is = second != 0;
    // For the conditions 1 to 6, a group begins on a change to yes, on a change to no, after every yes, after
    // every no, before every yes, or before every no.
    const bool begins[] = {!was && is, was && !is, was, !was, is, !is};
    if (condition >= 1 && condition <= std::ssize(begins)) return begins[condition - 1] ? -1 : 0;
    return (static_cast<std::int16_t>(first) > static_cast<std::int16_t>(second)) -
           (static_cast<std::int16_t>(first) < static_cast<std::int16_t>(second));
}

int compareFieldValues(const void* first, const void* second, ValueType type, LONG condition,
                       QVSortDirection direction, TextOrder texts) {
    if (direction == QVSortDirection::descending) std::swap(first, second);
    if (!first || !second) return (first != nullptr) - (second != nullptr);
    if (isStringOrMemoValueType(type)) return texts.compare(textOfValue(first), textOfValue(second));
    if (type == ValueType::boolean) {
        return compareBooleansByCondition(readStored<WORD>(first), readStored<WORD>(second), condition);
    }
    const std::int64_t firstRank = rankOfValue(first, type, condition);
    const std::int64_t secondRank = rankOfValue(second, type, condition);
    return (firstRank > secondRank) - (firstRank < secondRank);
}

int compareFieldValues(const void* first, const void* second, ValueType type, TextOrder texts) {
    return compareFieldValues(first, second, type, exactCondition(type), QVSortDirection::ascending, texts);
}

void appendSortKey(std::vector<BYTE>& key, const void* value, ValueType type, LONG condition,
                   QVSortDirection direction, TextSortKeys& texts) {
    const std::size_t start = key.size();
    key.push_back(value ? 1 : 0);
    if (value && isStringOrMemoValueType(type)) {
        texts.append(textOfValue(value), key);
    } else if (value) {
        appendRank(key, rankOfValue(value, type, condition), type);
    }
    if (direction != QVSortDirection::descending) return;
    for (BYTE& byte : std::span(key).subspan(start)) byte = static_cast<BYTE>(~byte);
}

std::span<const BYTE> getNullReplacementValue(ValueType type) noexcept {
    alignas(double) static constexpr BYTE zeros[8] = {};
    alignas(double) static constexpr BYTE noMoment[8] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    if (isStringOrMemoValueType(type)) return {zeros, sizeof(char16_t)};
    if (storedLength(type) == 0) return {};
    return {isMomentType(type) ? noMoment : zeros, storedLength(type)};
}

const void* NullConversion::replacementInRecord(FieldKind kind, ValueType type) const noexcept {
    const bool converts =
        (databaseNulls && kind != FieldKind::formula) || (otherNulls && kind != FieldKind::database);
    return converts ? getNullReplacementValue(type).data() : nullptr;
}

const void* NullConversion::otherReplacement(ValueType type) const noexcept {
    return otherNulls ? getNullReplacementValue(type).data() : nullptr;
}

}  // namespace varnock
