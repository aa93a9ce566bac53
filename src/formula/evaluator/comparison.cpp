#include "formula/evaluator/comparison.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <optional>
#include <string>
#include <unordered_set>

#include "foundation/text/text_compare.h"
#include "platform/base/exact_number.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

template <class T>
int order(T a, T b) {
    return a < b ? -1 : b < a ? 1 : 0;
}

bool holds(FLComparison code, int ordering) {
    switch (code) {
        case FLComparison::equal:
            return ordering == 0;
        case FLComparison::less:
            return ordering < 0;
        case FLComparison::greater:
            return ordering > 0;
        case FLComparison::greaterOrEqual:
            return ordering >= 0;
        case FLComparison::lessOrEqual:
            return ordering <= 0;
        default:
            return false;
    }
}

bool compareTexts(TextView left, FLComparison code, TextView right, bool caseSensitive) {
    const DWORD flags = flagsOfValues(caseSensitive);
    switch (code) {
        case FLComparison::like:
            return matchWildcard(left, right, flags);
        case FLComparison::startsWith:
            return startsWith(left, right, flags);
        case FLComparison::in:
            return right.find(left) != TextView::npos;
        default:
            break;
    }
    left = withoutTrailingBlanks(left);
    right = withoutTrailingBlanks(right);
    return holds(code, compareTextValues(left, right, caseSensitive));
}

bool sameKind(const FLValue& a, const FLValue& b) {
    return a.kind() == b.kind() || (a.isNumeric() && b.isNumeric());
}

// Compares two scalars of the same kind, other than strings.
int orderOf(const FLValue& a, const FLValue& b) {
    switch (a.kind()) {
        case FLValueKind::number:
        case FLValueKind::currency:
        case FLValueKind::integer:
            return compareNumbers(a.engineNumber(), b.engineNumber());
        case FLValueKind::boolean:
            return order(a.truth(), b.truth());
        case FLValueKind::date:
            return order(a.day(), b.day());
        case FLValueKind::time:
            return order(a.seconds(), b.seconds());
        case FLValueKind::dateTime:
            return a.day() != b.day() ? order(a.day(), b.day()) : order(a.seconds(), b.seconds());
        default:
            return 0;
    }
}

bool compareScalars(const FLValue& a, FLComparison code, const FLValue& b, bool caseSensitive) {
    if (a.kind() == FLValueKind::string) return compareTexts(a.text(), code, b.text(), caseSensitive);
    return holds(code, orderOf(a, b));
}

struct Bounds {
    const FLValue* lower;
    const FLValue* upper;
    BYTE flags;

    bool hasLower() const { return !(flags & rangeFlag::noLower); }
    bool hasUpper() const { return !(flags & rangeFlag::noUpper); }
    bool includesLower() const { return flags & rangeFlag::lowerIncluded; }
    bool includesUpper() const { return flags & rangeFlag::upperIncluded; }
};

BYTE swappedInclusion(BYTE flags) {
    const BYTE others = flags & (rangeFlag::noLower | rangeFlag::noUpper);
    return static_cast<BYTE>(others | (flags & rangeFlag::upperIncluded ? rangeFlag::lowerIncluded : 0) |
                             (flags & rangeFlag::lowerIncluded ? rangeFlag::upperIncluded : 0));
}

Bounds orderedBounds(const FLRange& range, bool caseSensitive) {
    const Bounds bounds{&range.lower, &range.upper, range.flags};
    const bool isReversed = !range.ordered && bounds.hasLower() && bounds.hasUpper() &&
                            compareScalars(range.lower, FLComparison::greater, range.upper, caseSensitive);
    return isReversed ? Bounds{&range.upper, &range.lower, swappedInclusion(range.flags)} : bounds;
}

bool isBelow(const FLValue& value, const Bounds& bounds, bool caseSensitive) {
    return bounds.hasLower() &&
           compareScalars(value, bounds.includesLower() ? FLComparison::less : FLComparison::lessOrEqual,
                          *bounds.lower, caseSensitive);
}

bool isAbove(const FLValue& value, const Bounds& bounds, bool caseSensitive) {
    return bounds.hasUpper() &&
           compareScalars(value,
                          bounds.includesUpper() ? FLComparison::greater : FLComparison::greaterOrEqual,
                          *bounds.upper, caseSensitive);
}

bool compareWithRange(const FLValue& value, FLComparison code, const FLRange& range, bool caseSensitive) {
    const Bounds bounds = orderedBounds(range, caseSensitive);
    switch (code) {
        case FLComparison::less:
            return isBelow(value, bounds, caseSensitive);
        case FLComparison::greater:
            return isAbove(value, bounds, caseSensitive);
        case FLComparison::in:
            return !isBelow(value, bounds, caseSensitive) && !isAbove(value, bounds, caseSensitive);
        default:
            return false;
    }
}

// Compares two lower bounds (`outward` is -1) or two upper ones (`outward` is 1). A missing bound (null) is
// further outward than any other, and an included one than an excluded one of the same value.
int orderOfBounds(const FLValue* a, bool includesA, const FLValue* b, bool includesB, int outward,
                  bool caseSensitive) {
    if (!a || !b) return (a == b) ? 0 : (a ? -outward : outward);
    if (compareScalars(*a, FLComparison::less, *b, caseSensitive)) return -1;
    if (compareScalars(*a, FLComparison::greater, *b, caseSensitive)) return 1;
    return includesA == includesB ? 0 : (includesA ? outward : -outward);
}

bool compareRanges(const FLRange& left, FLComparison code, const FLRange& right, bool caseSensitive) {
    const Bounds a = orderedBounds(left, caseSensitive);
    const Bounds b = orderedBounds(right, caseSensitive);
    const int lower = orderOfBounds(a.hasLower() ? a.lower : nullptr, a.includesLower(),
                                    b.hasLower() ? b.lower : nullptr, b.includesLower(), -1, caseSensitive);
    const int upper = orderOfBounds(a.hasUpper() ? a.upper : nullptr, a.includesUpper(),
                                    b.hasUpper() ? b.upper : nullptr, b.includesUpper(), 1, caseSensitive);
    switch (code) {
        case FLComparison::equal:
            return lower == 0 && upper == 0;
        case FLComparison::less:
            return lower < 0;
        case FLComparison::greater:
            return upper > 0;
        default:
            return false;
    }
}

}  // namespace

// A hash set with a key for each element of an array. Equal values have the same key.
class FLArrayIndex {
public:
    FLArrayIndex(const std::vector<FLValue>& elements, bool caseSensitive) : caseSensitive_(caseSensitive) {
        for (const FLValue& element : elements) {
            isWhole_ = isWhole_ && sameKind(element, elements.front()) && element.kind() < FLValueKind::range;
            if (isWhole_) keys_.insert(keyOf(element));
        }
        if (isWhole_) kindOf_ = elements.front();
    }
    bool serves(bool caseSensitive) const { return caseSensitive == caseSensitive_; }
    std::optional<bool> contains(const FLValue& value) const {
        return isWhole_ && sameKind(value, kindOf_) ? std::optional(keys_.contains(keyOf(value)))
                                                    : std::nullopt;
    }

private:
    std::string keyOf(const FLValue& value) const {
        std::vector<BYTE> key;
        const auto add = [&key](auto part) {
            const auto bytes = std::bit_cast<std::array<BYTE, sizeof part>>(part);
            key.insert(key.end(), bytes.begin(), bytes.end());
        };
        if (value.kind() == FLValueKind::string) {
            appendSortKeyLocale(flagsOfValues(caseSensitive_), withoutTrailingBlanks(value.text()), key);
        } else if (value.isNumeric()) {
            add(comparedHundredfold(value.engineNumber()) + 0.0);
        } else {
            add(value.kind() == FLValueKind::time ? LONG{0} : value.day());
            const bool hasSeconds =
                value.kind() == FLValueKind::time || value.kind() == FLValueKind::dateTime;
            add(hasSeconds ? value.seconds() : LONG{0});
        }
        return {key.begin(), key.end()};
    }

    bool caseSensitive_;
    bool isWhole_ = true;
    FLValue kindOf_;
    std::unordered_set<std::string> keys_;
};

namespace {

// Whether an element of the array equals the value. None if the caller must search the array, because it is
// short, hasn't been searched often enough for an index, or has an index that doesn't support the value.
std::optional<bool> findInIndex(const FLValue& value, const FLArray& array, bool caseSensitive) {
    constexpr std::size_t minElements = 32;
    // An index takes as long to build as several searches.
    constexpr std::uint32_t searchesBefore = 16;
    if (array.elements.size() < minElements || value.isNone() || value.kind() >= FLValueKind::range)
        return {};
    if (!array.index || !array.index->serves(caseSensitive)) {
        if (++array.searches < searchesBefore) return {};
        array.searches = 0;
        array.index = std::make_shared<FLArrayIndex>(array.elements, caseSensitive);
    }
    return array.index->contains(value);
}

}  // namespace

int compareCloseNumbers(double a, double b) noexcept {
    return order(comparedHundredfold(a), comparedHundredfold(b));
}

bool compareValues(const FLValue& left, FLComparison code, const FLValue& right, bool& result,
                   bool caseSensitive) {
    result = false;
    if (right.kind() == FLValueKind::array) {
        const std::optional<bool> found =
            code == FLComparison::equal ? findInIndex(left, right.asArray(), caseSensitive) : std::nullopt;
        if (found) {
            result = *found;
            return true;
        }
        for (const FLValue& element : right.asArray().elements) {
            if (!compareValues(left, code, element, result, caseSensitive)) return false;
            if (result) return true;
        }
        return true;
    }
    if (right.kind() == FLValueKind::range) {
        const FLRange& range = right.asRange();
        if (left.kind() == FLValueKind::range) {
            if (!sameKind(left.asRange().lower, range.lower)) return false;
            result = compareRanges(left.asRange(), code, range, caseSensitive);
        } else {
            if (!sameKind(left, range.lower)) return false;
            result = compareWithRange(left, code, range, caseSensitive);
        }
        return true;
    }
    if (!sameKind(left, right) || left.isNone()) return false;
    result = compareScalars(left, code, right, caseSensitive);
    return true;
}

void orderRange(FLRange& range) {
    if (range.ordered) return;
    const Bounds bounds = orderedBounds(range, true);
    if (bounds.lower != &range.lower) {
        std::swap(range.lower, range.upper);
        range.flags = bounds.flags;
    }
    range.ordered = true;
}

}  // namespace varnock
