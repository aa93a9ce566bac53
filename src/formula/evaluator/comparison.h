// Comparison of formula values.
#pragma once

#include <algorithm>
#include <cmath>

#include "formula/value.h"

namespace varnock {

enum class FLComparison { like = 11, startsWith, equal, less, greater, greaterOrEqual, lessOrEqual, in };

int compareCloseNumbers(double a, double b) noexcept;
// Returns a number below 0, 0 or above 0 if `a` is less than, equal to or greater than `b`. Both are engine
// numbers, which are multiplied by 100. Ignores differences beyond 15 digits.
inline int compareNumbers(double a, double b) noexcept {
    if (a == b) return 0;
    // Numbers that differ by more than this margin still differ after rounding to 15 digits.
    const double margin = 2e-14 * std::max(std::abs(a), std::abs(b));
    if (std::abs(a - b) > margin) return a < b ? -1 : 1;
    return compareCloseNumbers(a, b);
}

// Compares `left` with `right`, and sets `result` to the outcome. `right` may also be a range, or an array of
// which one matching element is enough. Returns false if values of these types can't be compared.
bool compareValues(const FLValue& left, FLComparison code, const FLValue& right, bool& result,
                   bool caseSensitive);

// Puts the bounds of a range in order, and swaps the flags that belong to them.
void orderRange(FLRange& range);

}  // namespace varnock
