// Decimal numbers without binary rounding, to convert between currency, decimals and texts of digits.
#pragma once

#include <optional>

#include "platform/base/types.h"

namespace varnock {

// The significant digits of a number and their exponent: 0.00125 is 125 with exponent -5.
struct DigitRun {
    static constexpr int capacity = 36;

    bool negative = false;
    int count = 0;
    int exponent = 0;
    char digits[capacity];

    // Appends a digit. Ignores leading zeros; digits beyond the capacity only increase the exponent.
    void append(int digit) noexcept;
    // Rounds to `kept` digits, with halves away from zero.
    void round(int kept) noexcept;
    // Returns infinity if the number is too large for a double.
    double toDouble() const noexcept;
    // Returns the value rounded to `precision` digits, without trailing zeros.
    static DigitRun fromDouble(double value, int precision) noexcept;
};

// A decimal number: ±magnitude / 10^scale. The magnitude has at most 96 bits, the scale is 0 to 28.
class ExactNumber {
public:
    ExactNumber() noexcept = default;
    explicit ExactNumber(std::int64_t value) noexcept
        : magnitude_(value < 0 ? -static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value)),
          negative_(value < 0) {}
    explicit ExactNumber(std::uint64_t value) noexcept : magnitude_(value) {}
    explicit ExactNumber(CY value) noexcept : ExactNumber(value.int64) { scale_ = 4; }
    // None if the scale is above 28.
    static std::optional<ExactNumber> fromDecimal(const DECIMAL& value) noexcept;
    // None if the number is too large.
    static std::optional<ExactNumber> fromDigits(const DigitRun& run) noexcept;

    // The next three functions round to whole numbers, or to ten-thousandths for currency, with halves to
    // even. None if the result's type can't represent the number.
    std::optional<std::int64_t> toInteger() const noexcept;
    std::optional<std::uint64_t> toUnsigned() const noexcept;
    std::optional<CY> toCurrency() const noexcept;
    DECIMAL toDecimal() const noexcept;
    double toDouble() const noexcept { return digits().toDouble(); }
    bool isZero() const noexcept { return magnitude_ == 0; }
    // Returns the digits without trailing zeros.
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

// The number of digits of any decimal number that a double preserves. Reports show no more digits, and treat
// numbers as equal if these digits are equal.
constexpr int exactDigits = 15;
// The first whole number with more than `exactDigits` digits.
constexpr double exactLimit = 1e15;
// Rounds to `exactDigits` digits, with halves away from zero.
double roundToExactDigits(double value) noexcept;
// Returns the number as reports compare it: rounded to 15 digits, so 0.1 + 0.2 equals 0.3. Numbers with more
// digits before the point are only rounded to whole numbers, so that long keys stay different. Takes and
// returns the number times 100, as reports store it.
double comparedHundredfold(double number) noexcept;
// Rounds a number to the same digits as `comparedHundredfold`, but takes and returns the number itself, not
// times 100.
double comparedNumber(double number) noexcept;

// Returns a whole number from a database times 100. From 5.7 * 10^15 on, doubles are too coarse for this, so
// neighbouring numbers can have the same result. Numbers with up to 15 digits before their trailing zeros
// never share their result.
double hundredfoldOf(std::int64_t number) noexcept;
// Whether `hundredfoldOf` returns `hundredfold` for several different numbers.
bool standsForSeveral(double hundredfold) noexcept;

// Multiplies by 10^`places` by moving the point in the shortest decimal text of the value, so that 0.57
// becomes exactly 57, which a multiplication would miss.
double withPointMoved(double value, int places) noexcept;

// Rounds to the nearest whole number, with halves to even, whatever rounding mode the host has set.
double roundHalfToEven(double value) noexcept;

}  // namespace varnock
