// Decimal numbers without binary rounding: what currency, decimals and texts of digits have in common.
#pragma once

#include <optional>

#include "platform/base/types.h"

namespace varnock {

// The significant digits of a number and where they stand: 0.00125 is 125 at exponent -5.
struct DigitRun {
    static constexpr int capacity = 36;

    bool negative = false;
    int count = 0;
    int exponent = 0;
    char digits[capacity];

    // Skips leading zeros; digits beyond the capacity only move the exponent.
    void append(int digit) noexcept;
    // Keeps so many digits; halves are rounded up.
    void round(int kept) noexcept;
    // Infinity for what is too large.
    double toDouble() const noexcept;
    // The value rounded to `precision` digits, without zeros at its end.
    static DigitRun fromDouble(double value, int precision) noexcept;
};

// ±magnitude / 10^scale; the magnitude has 96 bits at most, the scale is 0 to 28.
class ExactNumber {
public:
    ExactNumber() noexcept = default;
    explicit ExactNumber(std::int64_t value) noexcept
        : magnitude_(value < 0 ? -static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value)),
          negative_(value < 0) {}
    explicit ExactNumber(std::uint64_t value) noexcept : magnitude_(value) {}
    explicit ExactNumber(CY value) noexcept : ExactNumber(value.int64) { scale_ = 4; }
    // None for a scale above 28.
    static std::optional<ExactNumber> fromDecimal(const DECIMAL& value) noexcept;
    // None when the number is too large.
    static std::optional<ExactNumber> fromDigits(const DigitRun& run) noexcept;

    // Rounded to whole numbers and to ten-thousandths, halves to even; none when too large for the result.
    std::optional<std::int64_t> toInteger() const noexcept;
    std::optional<std::uint64_t> toUnsigned() const noexcept;
    std::optional<CY> toCurrency() const noexcept;
    DECIMAL toDecimal() const noexcept;
    double toDouble() const noexcept { return digits().toDouble(); }
    bool isZero() const noexcept { return magnitude_ == 0; }
    // Without the zeros at its end.
    DigitRun digits() const noexcept;

private:
    using Magnitude = unsigned __int128;

    ExactNumber(Magnitude magnitude, int scale, bool negative) noexcept
        : magnitude_(magnitude), scale_(scale), negative_(negative) {}
    static Magnitude divided(Magnitude magnitude, int places) noexcept;
    std::optional<std::int64_t> signedAtScale(int scale) const noexcept;

    Magnitude magnitude_ = 0;
    int scale_ = 0;
    bool negative_ = false;
};

// As far as a double is exact for every decimal number that it was made from: reports show no more digits,
// and numbers that are the same then count as equal. Halves are rounded up.
constexpr int exactDigits = 15;
// The first whole number that is longer.
constexpr double exactLimit = 1e15;
double roundToExactDigits(double value) noexcept;
// What reports compare in place of a number: its first 15 digits, or all that stand before its point where
// these are more, as in keys. So 0.1 + 0.2 is 0.3. Reports keep numbers times 100, as the first of the two
// takes and gives them. The second one has them as they are; to round them there could give another last
// digit.
double comparedHundredfold(double number) noexcept;
double comparedNumber(double number) noexcept;

// The hundredfold of a whole number from a database. A double tells them apart up to 5.7 * 10^15: from there
// on, `standsForSeveral` is true for all but those that end in zeros behind 15 digits.
double hundredfoldOf(std::int64_t number) noexcept;
bool standsForSeveral(double hundredfold) noexcept;

// Times a power of ten, by moving the point in the shortest decimal: 0.57 is 57, which a multiplication would
// miss.
double withPointMoved(double value, int places) noexcept;

// To the nearest whole number, halves to even, whatever rounding mode the host has set.
double roundHalfToEven(double value) noexcept;

}  // namespace varnock
