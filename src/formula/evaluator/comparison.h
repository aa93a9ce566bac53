// How the values of formulas compare.
#pragma once

#include <algorithm>
#include <cmath>

#include "formula/value.h"

namespace varnock {

enum class FLComparison { like = 11, startsWith, equal, less, greater, greaterOrEqual, lessOrEqual, in };

int compareCloseNumbers(double a, double b) noexcept;
// Below, at or above 0. Of engine numbers, those digits count that `comparedHundredfold` leaves.
inline int compareNumbers(double a, double b) noexcept {
    if (a == b) return 0;
    // Rounding to 15 digits moves a value by far less than this.
    const double margin = 2e-14 * std::max(std::abs(a), std::abs(b));
    if (std::abs(a - b) > margin) return a < b ? -1 : 1;
    return compareCloseNumbers(a, b);
}

// The right side may be a range or an array of what the left side is. False when the two can't be compared
// that way.
bool compareValues(const FLValue& left, FLComparison code, const FLValue& right, bool& result,
                   bool caseSensitive);

// Puts the bounds of a range in order, with what their flags say.
void orderRange(FLRange& range);

}  // namespace varnock
