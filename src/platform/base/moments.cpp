#include "platform/base/moments.h"

namespace varnock {

namespace {

constexpr double millionthsInProducts = 1e12;

}  // namespace

double ProductSum::value() const noexcept {
    const WideNumber upper = high + (low >> 64);
    const bool isSmall = upper == static_cast<std::int64_t>(upper);
    if (!isSmall) return std::ldexp(static_cast<double>(upper), 64);
    return static_cast<double>(upper * (WideNumber{1} << 64) + static_cast<std::uint64_t>(low));
}

void WeightedSum::add(const WeightedSum& more) noexcept {
    weights_.add(more.weights_);
    products_.add(more.products_);
    others_.add(more.others_);
}

std::optional<double> WeightedSum::average() const noexcept {
    const double weights = weights_.value();
    if (weights == 0) return std::nullopt;
    return (products_.value() / millionthsInProducts + others_.value()) / weights;
}

void Moments::include(const Moments& more) noexcept {
    if (more.count == 0) return;
    if (count == 0) {
        *this = more;
        return;
    }
    const double share = more.count / (count + more.count);
    const double weight = count * share;
    const double stepX = more.firstX - firstX + (more.meanX - meanX);
    const double stepY = more.firstY - firstY + (more.meanY - meanY);
    count += more.count;
    meanX += stepX * share;
    meanY += stepY * share;
    squaresX += more.squaresX + weight * stepX * stepX;
    squaresY += more.squaresY + weight * stepY * stepY;
    products += more.products + weight * stepX * stepY;
}

void MomentsSum::add(const MomentsSum& more) noexcept {
    count_ += more.count_;
    sumX_ += more.sumX_;
    sumY_ += more.sumY_;
    squaresX_.add(more.squaresX_);
    squaresY_.add(more.squaresY_);
    products_.add(more.products_);
    others_.include(more.others_);
}

void MomentsSum::addOther(double x, double y) noexcept {
    others_.include({.count = 1, .firstX = x, .firstY = y});
}

double MomentsSum::aroundMeans(ProductSum products, WideNumber sumX, WideNumber sumY) const noexcept {
    // Splits each mean into a whole number and a rest, so that large products are subtracted exactly.
    const auto [nextX, restX] = meanOf(sumX);
    const auto [nextY, restY] = meanOf(sumY);
    products.add(nextX, nextY, -count_);
    products.add(nextX, restY, -1);
    products.add(restX, nextY, -1);
    const WideNumber rest = WideNumber{restX} * restY;
    products.low -= rest / count_;
    const double fraction = static_cast<double>(rest % count_) / static_cast<double>(count_);
    return (products.value() - fraction) / millionthsInProducts;
}

Moments MomentsSum::result() const noexcept {
    if (count_ == 0) return others_;
    const auto count = static_cast<double>(count_);
    const auto [nextX, restX] = meanOf(sumX_);
    const auto [nextY, restY] = meanOf(sumY_);
    Moments all{.count = count,
                .firstX = fromMillionths(nextX),
                .firstY = fromMillionths(nextY),
                .meanX = fromMillionths(restX) / count,
                .meanY = fromMillionths(restY) / count,
                .squaresX = aroundMeans(squaresX_, sumX_, sumX_),
                .squaresY = aroundMeans(squaresY_, sumY_, sumY_),
                .products = aroundMeans(products_, sumX_, sumY_)};
    all.include(others_);
    return all;
}

}  // namespace varnock
