// Exact sums and differences of decimal numbers.
#pragma once

#include <algorithm>
#include <cmath>

namespace varnock {

// A sum of numbers. Reports store numbers times 100, so amounts with two decimals are whole numbers and add
// up exactly. The decimals that remain are added up separately, as whole millionths, because most have no
// exact double: 1.101 + 2.202 - 3.303 wouldn't be 0. Numbers with more than eight decimals are added
// unchanged.
struct DecimalSum {
    // The sum of whole parts, and of numbers with too many decimals.
    double number = 0;
    // The sum of the decimals that `takeDecimals` has removed from the numbers, in millionths.
    double millionths = 0;
    // The part of the sum that rounding has removed from `number`.
    double lost = 0;

    void add(double value) noexcept {
        if (!isWhole(value)) millionths += takeDecimals(value);
        addAsItIs(value);
    }
    void add(const DecimalSum& more) noexcept {
        addAsItIs(more.number);
        millionths += more.millionths;
        lost += more.lost;
    }
    double value() const noexcept {
        if (!std::isfinite(number)) return number;
        const double all = number + lost;
        // Calculates small sums by one division of whole numbers, which gives the double closest to the exact
        // result.
        const bool isExact = std::abs(all) < 1e9 && isWhole(all);
        return isExact ? (all * 1e6 + millionths) / 1e6 : number + (lost + millionths / 1e6);
    }

    // Whether the number is whole. May return false for very large whole numbers.
    static bool isWhole(double value) noexcept { return nearestWhole(value) == value; }

    // Removes the decimals of `value`, leaving the nearest whole number, and returns them in millionths.
    // Returns 0 and leaves `value` unchanged if it has too many decimals.
    static double takeDecimals(double& value) noexcept {
        const double size = std::abs(value);
        if (!(size < 1e15)) return 0;
        // Expects fewer decimals in large numbers, because a double has only 15 exact digits.
        double scale = 1e6;
        while (size * scale >= 1e15) scale /= 10;
        const double whole = nearestWhole(value);
        const double decimals = (value - whole) * scale;
        const double nearest = nearestWhole(decimals);
        // Tolerates an error in the last two bits, as a product such as quantity times price may have, but at
        // most a fifth of the last decimal: 833333333333.333... would otherwise count as a number with three
        // decimals.
        if (std::abs(decimals - nearest) > std::min(size * scale * 0x1p-51, 0.2)) return 0;
        value = whole;
        return scale == 1e6 ? nearest : nearest * (1e6 / scale);
    }

private:
    void addAsItIs(double value) noexcept {
        const double sum = number + value;
        lost += std::abs(number) >= std::abs(value) ? number - sum + value : value - sum + number;
        number = sum;
    }
    // Rounds a number below 2^51 by adding 1.5 * 2^52, because doubles of that size have no bits for a
    // fraction.
    static double nearestWhole(double value) noexcept { return value + 0x1.8p52 - 0x1.8p52; }
};

inline double sumOfDecimals(double a, double b) noexcept {
    const double plain = a + b;
    if (DecimalSum::isWhole(plain)) return plain;
    DecimalSum sum;
    sum.add(a);
    sum.add(b);
    return sum.value();
}

}  // namespace varnock
