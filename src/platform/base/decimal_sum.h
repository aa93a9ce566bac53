// Sums and differences that are right to the last decimal.
#pragma once

#include <algorithm>
#include <cmath>

namespace varnock {

// Reports keep numbers times 100. Amounts with two decimals are whole then, and add up exactly; one with more
// is only near what a double can hold, so that 1.101 + 2.202 - 3.303 would leave something. Such decimals add
// up as whole millionths of their own, which makes the sum of numbers with up to eight decimals the very
// number that stands for it. What is no such number is added as it is.
struct DecimalSum {
    // Of whole numbers, and of those that are no decimals.
    double number = 0;
    // Of all further decimals.
    double millionths = 0;
    // What additions to `number` have rounded away.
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
        // A quotient of whole numbers is the double that stands for the decimal.
        const bool isExact = std::abs(all) < 1e9 && isWhole(all);
        return isExact ? (all * 1e6 + millionths) / 1e6 : number + (lost + millionths / 1e6);
    }

    // False for some that are very large.
    static bool isWhole(double value) noexcept { return nearestWhole(value) == value; }

    // Takes off a decimal number what lies beside the nearest whole one, and answers it in millionths; else
    // 0.
    static double takeDecimals(double& value) noexcept {
        const double size = std::abs(value);
        if (!(size < 1e15)) return 0;
        // Long numbers have fewer decimals among their 15 digits.
        double scale = 1e6;
        while (size * scale >= 1e15) scale /= 10;
        const double whole = nearestWhole(value);
        const double decimals = (value - whole) * scale;
        const double nearest = nearestWhole(decimals);
        // A calculation, such as quantity times price, may have moved the last two bits. In long numbers
        // these would reach as far as the third of an amount, which is no decimal.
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
    // Of numbers below 2^51: beside the one that is added, no fraction has room.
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
