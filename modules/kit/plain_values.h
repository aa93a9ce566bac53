// Values without the report's formats: plain digits and ISO dates.
#pragma once

#include <optional>
#include <string>

#include "export/protocol/object_records.h"

namespace varnock::kit {

constexpr bool isNumber(std::uint16_t type) {
    return type <= exportCurrency;
}
constexpr bool isText(std::uint16_t type) {
    return type == exportString || type == exportMemo;
}
constexpr bool isMoment(std::uint16_t type) {
    return type == exportDate || type == exportTime || type == exportDateTime;
}

// Returns a value of any numeric type as the double nearest to its digits, so that other programs find the
// value if a user searches for these digits.
double numberOf(std::uint16_t type, const void* value);
bool truthOf(const void* value);

// A date has a day, a time has seconds, a date with a time has both.
struct Moment {
    std::optional<std::int32_t> day;
    std::optional<std::int32_t> seconds;
};
Moment momentOf(std::uint16_t type, const void* value);

// Appends a value of any type except text, such as "-1234.5", "true" or "2024-02-29T13:05:00". Appends
// nothing for a missing date.
void appendPlainValue(std::string& text, std::uint16_t type, const void* value);

}  // namespace varnock::kit
