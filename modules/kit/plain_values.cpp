#include "kit/plain_values.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <span>
#include <string_view>

namespace varnock::kit {

namespace {

template <class Stored>
Stored storedValue(const void* value, std::size_t index = 0) {
    Stored stored;
    std::memcpy(&stored, static_cast<const char*>(value) + index * sizeof stored, sizeof stored);
    return stored;
}

void appendDigits(std::string& text, std::int64_t number, std::ptrdiff_t least = 1) {
    if (number < 0) text += '-';
    char digits[24];
    char* end = std::to_chars(digits, std::end(digits), std::abs(number)).ptr;
    if (end - digits < least) text.append(static_cast<std::size_t>(least - (end - digits)), '0');
    text.append(digits, end);
}

// Returns the rounded value if it is so large that pages show it without decimals. Returns none for smaller
// values, and from 2^59 hundredths on, where a double is too inexact to be rounded correctly.
std::optional<std::int64_t> unitsOf(double hundredths) {
    const double size = std::abs(hundredths);
    if (!(size >= 1e16 && size < 0x1p59)) return {};
    const std::int64_t units = (static_cast<std::int64_t>(size) + 50) / 100;
    return hundredths < 0 ? -units : units;
}

// Returns the number with 15 digits, which a double always preserves. `room` stores them.
std::string_view exactDigitsOf(double number, std::span<char, 32> room) {
    char* const end =
        std::to_chars(room.data(), room.data() + room.size(), number, std::chars_format::general, 15).ptr;
    return {room.data(), end};
}

void appendHundredths(std::string& text, double hundredths) {
    if (const std::optional<std::int64_t> units = unitsOf(hundredths)) return appendDigits(text, *units);
    // Rounds the value to whole hundredths if the difference is beyond its 15th digit, as in many sums.
    // Nearly all numbers of a report are whole hundredths.
    const double whole = std::nearbyint(hundredths);
    if (std::abs(whole) < 1e15 && std::abs(hundredths - whole) <= std::abs(whole) * 5e-16) {
        const auto units = static_cast<std::int64_t>(std::abs(whole));
        if (whole < 0) text += '-';
        appendDigits(text, units / 100);
        if (units % 100 != 0) text += {'.', static_cast<char>('0' + units / 10 % 10)};
        if (units % 10 != 0) text += static_cast<char>('0' + units % 10);
        return;
    }
    char room[32];
    text += exactDigitsOf(hundredths / 100, room);
}

// Appends the date as the report shows it: in the Julian calendar before October 1582, and without a year 0.
void appendIsoDate(std::string& text, std::int32_t day) {
    constexpr std::int64_t firstYear = 1'721'424;
    constexpr std::int64_t reform = 2'299'161;
    const std::int64_t julian = std::int64_t{day} + 1;
    const std::int64_t shifted = julian + (julian < firstYear ? 1035 : 1401) +
                                 (julian < reform ? 0 : (4 * julian + 274'277) / 146'097 * 3 / 4 - 38);
    const std::int64_t quarters = 4 * shifted + 3;
    const std::int64_t fifths = quarters % 1461 / 4 * 5 + 2;
    const std::int64_t month = (fifths / 153 + 2) % 12 + 1;
    appendDigits(text, quarters / 1461 - 4716 + (month <= 2), 4);
    appendDigits(text += '-', month, 2);
    appendDigits(text += '-', fifths % 153 / 5 + 1, 2);
}

}  // namespace

double numberOf(std::uint16_t type, const void* value) {
    switch (type) {
        case exportInt8:
            return storedValue<std::int8_t>(value);
        case exportUInt8:
            return storedValue<std::uint8_t>(value);
        case exportInt16:
            return storedValue<std::int16_t>(value);
        case exportUInt16:
            return storedValue<std::uint16_t>(value);
        case exportInt32:
            return storedValue<std::int32_t>(value);
        case exportUInt32:
            return storedValue<std::uint32_t>(value);
        default: {
            const auto hundredths = storedValue<double>(value);
            if (const std::optional<std::int64_t> units = unitsOf(hundredths))
                return static_cast<double>(*units);
            // Adds 0, so that a negative zero loses its sign.
            double number = hundredths / 100 + 0.0;
            // For whole hundredths, the division already returns the nearest number.
            if (hundredths == std::nearbyint(hundredths) || std::abs(number) >= 1e15) return number;
            char room[32];
            const std::string_view digits = exactDigitsOf(number, room);
            std::from_chars(digits.data(), digits.data() + digits.size(), number);
            return number;
        }
    }
}

bool truthOf(const void* value) {
    return storedValue<std::int16_t>(value) != 0;
}

Moment momentOf(std::uint16_t type, const void* value) {
    const auto part = [value](std::size_t index) {
        const auto number = storedValue<std::int32_t>(value, index);
        return number < 0 ? std::nullopt : std::optional(number);
    };
    if (type == exportDateTime) return {part(0), part(1)};
    return type == exportDate ? Moment{part(0), {}} : Moment{{}, part(0)};
}

void appendPlainValue(std::string& text, std::uint16_t type, const void* value) {
    if (type == exportNumber || type == exportCurrency)
        return appendHundredths(text, storedValue<double>(value));
    if (isNumber(type)) return appendDigits(text, static_cast<std::int64_t>(numberOf(type, value)));
    if (!isMoment(type)) {
        text += truthOf(value) ? "true" : "false";
        return;
    }
    const auto [day, seconds] = momentOf(type, value);
    if (day) appendIsoDate(text, *day);
    if (!seconds) return;
    if (day) text += 'T';
    appendDigits(text, *seconds / 3600, 2);
    appendDigits(text += ':', *seconds / 60 % 60, 2);
    appendDigits(text += ':', *seconds % 60, 2);
}

}  // namespace varnock::kit
