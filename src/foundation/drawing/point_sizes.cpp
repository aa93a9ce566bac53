/*
 * Converts sizes in integer arithmetic: a currency value counts ten-thousandths of a point, so one
 * twip is 500 of them.
 */
#include "foundation/drawing/point_sizes.h"

#include <algorithm>
#include <limits>

namespace varnock {

namespace {

constexpr std::int64_t currencyUnit = 10000;
constexpr std::int64_t twipsPerPoint = 20;
constexpr std::int64_t currencyPerTwip = currencyUnit / twipsPerPoint;

}  // namespace

LONG pointsToTwips(CY points) noexcept {
    std::int64_t twips = points.int64 / currencyPerTwip;
    const std::int64_t twiceTheRest = std::abs(points.int64 % currencyPerTwip) * 2;
    // 100250 is 200 twips and a rest of 250, exactly half, and stays at the even 200; 100750 goes
    // from 201 to 202.
    const bool isAway = twiceTheRest > currencyPerTwip || (twiceTheRest == currencyPerTwip && twips % 2 != 0);
    if (isAway) twips += points.int64 < 0 ? -1 : 1;
    constexpr std::int64_t least = std::numeric_limits<LONG>::min(),
                           greatest = std::numeric_limits<LONG>::max();
    return static_cast<LONG>(std::clamp(twips, least, greatest));
}

CY twipsToPoints(LONG twips) noexcept {
    CY points{};
    points.int64 = twips * currencyPerTwip;
    return points;
}

}  // namespace varnock
