// Sums of products, from which weighted averages, variances and correlations are computed.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "platform/base/decimal_sum.h"

namespace varnock {

using WideNumber = __int128;

inline constexpr std::int64_t million = 1'000'000;

// An exact sum of products of decimal numbers, which are multiplied as whole millionths. A result that is 0
// on paper, such as the covariance of unrelated columns, is therefore exactly 0. The sum can't overflow,
// however many records a report has. Products of numbers that `findMillionths` rejects must be added up
// elsewhere, as doubles.
struct ProductSum {
    WideNumber high = 0;  // the sum is high * 2^64 + low
    WideNumber low = 0;

    void add(std::int64_t a, std::int64_t b, std::int64_t times = 1) noexcept {
        const WideNumber product = WideNumber{a} * b;
        high += static_cast<std::int64_t>(product >> 64) * WideNumber{times};
        low += static_cast<std::uint64_t>(product) * WideNumber{times};
    }
    void add(const ProductSum& more) noexcept {
        high += more.high;
        low += more.low;
    }
    double value() const noexcept;

    // Converts the value to whole millionths. Returns false if the value is too large or has too many
    // decimals.
    static bool findMillionths(double value, std::int64_t& millionths) noexcept {
        if (!(std::abs(value) < 9e12)) return false;
        const double decimals = DecimalSum::isWhole(value) ? 0 : DecimalSum::takeDecimals(value);
        millionths = static_cast<std::int64_t>(value) * million + static_cast<std::int64_t>(decimals);
        return DecimalSum::isWhole(value);
    }
};

class WeightedSum {
public:
    void add(double value, double weight) noexcept {
        weights_.add(weight);
        std::int64_t wholeValue = 0;
        std::int64_t wholeWeight = 0;
        if (ProductSum::findMillionths(value, wholeValue) && ProductSum::findMillionths(weight, wholeWeight))
            products_.add(wholeValue, wholeWeight);
        else
            others_.add(value * weight);
    }
    void add(const WeightedSum& more) noexcept;
    // None if the weights add up to 0.
    std::optional<double> average() const noexcept;

private:
    DecimalSum weights_;
    ProductSum products_;
    DecimalSum others_;
};

// The count and means of pairs of numbers, and the sums of the squares and products of their distances to the
// means.
struct Moments {
    double count = 0;
    // The means are stored relative to `firstX` and `firstY`, so that small differences between large numbers
    // aren't rounded away.
    double firstX = 0;
    double firstY = 0;
    double meanX = 0;
    double meanY = 0;
    double squaresX = 0;
    double squaresY = 0;
    double products = 0;

    void include(const Moments& more) noexcept;
};

// Computes the means of pairs of numbers, and the sums for their variances and correlation (`Moments`). The
// pairs are added one by one.
class MomentsSum {
public:
    void add(double x, double y = 0) noexcept {
        std::int64_t wholeX = 0;
        std::int64_t wholeY = 0;
        const bool isDecimalX = ProductSum::findMillionths(x, wholeX);
        const bool isDecimalY = y == 0 || ProductSum::findMillionths(y, wholeY);
        if (!isDecimalX || !isDecimalY) {
            // If only one of the two numbers fits into millionths, rounds it to them, so that it equals the
            // same number in other pairs.
            addOther(isDecimalX ? fromMillionths(wholeX) : x, isDecimalY ? fromMillionths(wholeY) : y);
            return;
        }
        ++count_;
        sumX_ += wholeX;
        squaresX_.add(wholeX, wholeX);
        if (wholeY == 0) return;
        sumY_ += wholeY;
        squaresY_.add(wholeY, wholeY);
        products_.add(wholeX, wholeY);
    }
    void add(const MomentsSum& more) noexcept;
    Moments result() const noexcept;

private:
    // Converts the whole part separately, so that whole numbers stay exact, however large they are.
    static double fromMillionths(std::int64_t millionths) noexcept {
        return static_cast<double>(millionths / million) + static_cast<double>(millionths % million) / 1e6;
    }
    void addOther(double x, double y) noexcept;
    // Splits the mean into a whole number and a rest, both in millionths: the mean is first + second /
    // `count_`.
    std::pair<std::int64_t, std::int64_t> meanOf(WideNumber sum) const noexcept {
        const auto next = static_cast<std::int64_t>(sum / count_) / million * million;
        return {next, static_cast<std::int64_t>(sum - WideNumber{next} * count_)};
    }
    double aroundMeans(ProductSum products, WideNumber sumX, WideNumber sumY) const noexcept;

    std::int64_t count_ = 0;
    WideNumber sumX_ = 0;
    WideNumber sumY_ = 0;
    ProductSum squaresX_;
    ProductSum squaresY_;
    ProductSum products_;
    Moments others_;
};

}  // namespace varnock
