#include "formula/evaluator/collections.h"

#include <algorithm>

#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/arithmetic.h"

namespace varnock {

namespace {

bool canBound(const FLValue& value) {
    const FLValueKind kind = value.kind();
    return value.isNumeric() || (kind >= FLValueKind::date && kind <= FLValueKind::string);
}

bool isNullMoment(const FLValue& value) {
    switch (value.kind()) {
        case FLValueKind::date:
            return value.day() == -1;
        case FLValueKind::time:
            return value.seconds() == -1;
        case FLValueKind::dateTime:
            return value.day() == -1 && value.seconds() == -1;
        default:
            return false;
    }
}

FLValue closedRange(const FLValue& value) {
    FLValue range = FLValue::range(value, value, rangeFlag::closed);
    range.setSource(value.source());
    return range;
}

void numberInsteadOfInteger(FLValue& value, FLValueKind kind) {
    if (value.kind() == FLValueKind::integer) value.setNumeric(kind, value.engineNumber());
}

struct Slice {
    LONG start;  // counted from 0
    LONG end;
};

ErrorNumber sliceOf(const FLValue& range, LONG length, LONG limit, ErrorNumber outside, Slice& slice) {
    const FLRange& bounds = range.asRange();
    const bool hasLower = !(bounds.flags & rangeFlag::noLower);
    const bool hasUpper = !(bounds.flags & rangeFlag::noUpper);
    bool lowerExcluded = hasLower && !(bounds.flags & rangeFlag::lowerIncluded);
    bool upperExcluded = hasUpper && !(bounds.flags & rangeFlag::upperIncluded);
    LONG low = 1;
    LONG high = length;
    if (hasLower) {
        if (ErrorNumber error = subscriptIndex(bounds.lower, length, limit, outside, low)) return error;
    }
    if (hasUpper) {
        if (ErrorNumber error = subscriptIndex(bounds.upper, length, limit, outside, high)) return error;
    }
    if (low > high) {
        if (hasLower && hasUpper) {
            std::swap(low, high);
            std::swap(lowerExcluded, upperExcluded);
        } else {
            high = low;
        }
    }
    slice.end = std::min(high - (upperExcluded ? 1 : 0), length);
    slice.start = std::min(low - 1 + (lowerExcluded ? 1 : 0), slice.end);
    return errors::none;
}

}  // namespace

ErrorNumber makeRange(FLValue lower, FLValue upper, BYTE flags, FLValue& result) {
    const bool hasLower = !(flags & rangeFlag::noLower) && !isNullMoment(lower);
    const bool hasUpper = !(flags & rangeFlag::noUpper) && !isNullMoment(upper);
    if ((!(flags & rangeFlag::noLower) && !canBound(lower)) ||
        (!(flags & rangeFlag::noUpper) && !canBound(upper)) || (lower.isNone() && upper.isNone())) {
        return evaluationErrors::badCode;
    }
    const auto isDayAndMoment = [](const FLValue& day, const FLValue& moment) {
        return day.kind() == FLValueKind::date && moment.kind() == FLValueKind::dateTime;
    };
    const bool holdsBoth = isDayAndMoment(lower, upper) || isDayAndMoment(upper, lower);
    if (!hasLower) lower = defaultValue(upper.isNone() ? lower.kind() : upper.kind());
    if (!hasUpper) upper = defaultValue(lower.kind());
    const bool sameKind = lower.kind() == upper.kind() || (lower.isNumeric() && upper.isNumeric());
    if (!sameKind && !holdsBoth) return evaluationErrors::badCode;
    if (lower.kind() != upper.kind()) {
        const FLValueKind kind = lower.kind() == FLValueKind::integer ? upper.kind() : lower.kind();
        numberInsteadOfInteger(lower, kind);
        numberInsteadOfInteger(upper, kind);
    }
    const BYTE inclusion = flags & rangeFlag::closed;
    result = FLValue::range(std::move(lower), std::move(upper),
                            static_cast<BYTE>(inclusion | (hasLower ? 0 : rangeFlag::noLower) |
                                              (hasUpper ? 0 : rangeFlag::noUpper)));
    if (holdsBoth) result = dateRangeToDateTimes(result);
    return errors::none;
}

ErrorNumber makeArray(FLType::Code arrayType, FLValue* elements, std::size_t count, FLValue& result) {
    if (!FLType::isArray(arrayType)) return evaluationErrors::badCode;
    if (count > maxArrayElements) return evaluationErrors::arraySize;
    const FLValueKind scalar = kindOfType(FLType::baseOf(arrayType));
    const bool ofRanges = FLType::isRangeArray(arrayType);
    std::vector<FLValue> values(std::make_move_iterator(elements), std::make_move_iterator(elements + count));
    for (FLValue& value : values) {
        if (ofRanges) {
            if (value.kind() != FLValueKind::range) return evaluationErrors::badCode;
            numberInsteadOfInteger(value.asRange().lower, scalar);
            numberInsteadOfInteger(value.asRange().upper, scalar);
            value.asRange().elementKind = value.asRange().lower.kind();
            if (value.asRange().elementKind != scalar) return evaluationErrors::badCode;
        } else {
            numberInsteadOfInteger(value, scalar);
            if (value.kind() != scalar) return evaluationErrors::badCode;
        }
    }
    result = ofRanges ? FLValue::array(FLValueKind::range, std::move(values), scalar)
                      : FLValue::array(scalar, std::move(values));
    return errors::none;
}

ErrorNumber concatenateArrays(const FLValue& left, const FLValue& right, FLValue& result) {
    const FLArray& first = left.asArray();
    const FLArray& second = right.asArray();
    if (first.elements.size() + second.elements.size() > maxArrayElements) return evaluationErrors::arraySize;
    std::vector<FLValue> elements;
    elements.reserve(first.elements.size() + second.elements.size());
    elements.insert(elements.end(), first.elements.begin(), first.elements.end());
    elements.insert(elements.end(), second.elements.begin(), second.elements.end());
    result = FLValue::array(first.elementKind, std::move(elements), first.rangeElementKind);
    return errors::none;
}

FLValue toRangeValue(const FLValue& value) {
    if (value.kind() != FLValueKind::array) return closedRange(value);
    std::vector<FLValue> ranges;
    ranges.reserve(value.asArray().elements.size());
    for (const FLValue& element : value.asArray().elements) ranges.push_back(closedRange(element));
    return FLValue::array(FLValueKind::range, std::move(ranges), value.asArray().elementKind);
}

ErrorNumber subscriptIndex(const FLValue& index, LONG length, LONG limit, ErrorNumber outside,
                           LONG& position) {
    if (!index.isNumeric()) return evaluationErrors::badCode;
    std::int64_t place = getRoundedInteger(index);
    if (place < 0) place += std::int64_t{length} + 1;
    if (place < 1 || place > limit) return outside;
    position = static_cast<LONG>(place);
    return errors::none;
}

ErrorNumber subscriptText(const FLValue& text, const FLValue& index, FLValue& result) {
    const LONG length = text.text().length();
    LONG position = 0;
    if (ErrorNumber error =
            subscriptIndex(index, length, maxTextLength, evaluationErrors::stringSubscript, position)) {
        return error;
    }
    result = FLValue::string(text.text().mid(position - 1, 1));
    return errors::none;
}

ErrorNumber subscriptArray(const FLValue& array, const FLValue& index, FLValue& result) {
    const std::vector<FLValue>& elements = array.asArray().elements;
    const auto count = static_cast<LONG>(elements.size());
    LONG position = 0;
    if (ErrorNumber error = subscriptIndex(index, count, count, evaluationErrors::arraySubscript, position))
        return error;
    // Copies the element first, because `result` may be the array itself.
    FLValue element = elements[static_cast<std::size_t>(position - 1)];
    result = std::move(element);
    return errors::none;
}

ErrorNumber sliceText(const FLValue& text, const FLValue& range, FLValue& result) {
    const LONG length = text.text().length();
    Slice slice{};
    if (ErrorNumber error = sliceOf(range, length, maxTextLength, evaluationErrors::stringSubscript, slice))
        return error;
    result = FLValue::string(text.text().mid(slice.start, slice.end - slice.start));
    return errors::none;
}

ErrorNumber sliceArray(const FLValue& array, const FLValue& range, FLValue& result) {
    const FLArray& source = array.asArray();
    const auto count = static_cast<LONG>(source.elements.size());
    Slice slice{};
    if (ErrorNumber error = sliceOf(range, count, count, evaluationErrors::arraySubscript, slice))
        return error;
    if (slice.start >= slice.end) return evaluationErrors::arraySubscript;
    std::vector<FLValue> part(source.elements.begin() + slice.start, source.elements.begin() + slice.end);
    result = FLValue::array(source.elementKind, std::move(part), source.rangeElementKind);
    return errors::none;
}

ErrorNumber resizedArray(FLType::Code arrayType, const FLValue& size, const FLValue* old, FLValue& result) {
    LONG count = 0;
    if (!size.isNumeric() || !getWholeNumber(size, count) || count < 1 ||
        count > static_cast<LONG>(maxArrayElements)) {
        return evaluationErrors::arraySize;
    }
    const FLValue empty = initialValue(arrayType);
    std::vector<FLValue> elements;
    if (old) {
        const std::vector<FLValue>& kept = old->asArray().elements;
        elements.assign(kept.begin(), kept.begin() + std::min<std::ptrdiff_t>(count, std::ssize(kept)));
    }
    elements.resize(static_cast<std::size_t>(count), initialValue(FLType::elementOf(arrayType)));
    result =
        FLValue::array(empty.asArray().elementKind, std::move(elements), empty.asArray().rangeElementKind);
    return errors::none;
}

void useVariableKinds(FLValue& value, FLType::Code type) {
    const FLValueKind scalar = kindOfType(FLType::baseOf(type));
    if (scalar != FLValueKind::number && scalar != FLValueKind::currency) return;
    const auto fixRange = [scalar](FLValue& range) {
        if (range.asRange().elementKind != FLValueKind::integer) return;
        numberInsteadOfInteger(range.asRange().lower, scalar);
        numberInsteadOfInteger(range.asRange().upper, scalar);
        range.asRange().elementKind = scalar;
    };
    if (value.kind() == FLValueKind::integer) {
        numberInsteadOfInteger(value, scalar);
    } else if (value.kind() == FLValueKind::range) {
        fixRange(value);
    } else if (value.kind() == FLValueKind::array) {
        const FLArray& array = value.asArray();
        if (array.elementKind != FLValueKind::integer && array.rangeElementKind != FLValueKind::integer)
            return;
        FLArray& own = value.ownArray();
        for (FLValue& element : own.elements) {
            if (element.kind() == FLValueKind::range) {
                fixRange(element);
            } else {
                numberInsteadOfInteger(element, scalar);
            }
        }
        (own.elementKind == FLValueKind::range ? own.rangeElementKind : own.elementKind) = scalar;
    }
}

}  // namespace varnock
