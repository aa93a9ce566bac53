// How the values of formulas compare.
#pragma once

#include "formula/value.h"

namespace varnock {

enum class FLComparison { like = 11, startsWith, equal, less, greater, greaterOrEqual, lessOrEqual, in };

// Numbers count as equal when their first 15 digits are; below, at or above 0.
int compareNumbers(double a, double b) noexcept;

// The right side may be a range or an array of what the left side is. False when the two can't be compared
// that way.
bool compareValues(const FLValue& left, FLComparison code, const FLValue& right, bool& result,
                   bool caseSensitive);

// Puts the bounds of a range in order, with what their flags say.
void orderRange(FLRange& range);

}  // namespace varnock
