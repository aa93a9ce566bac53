#include "formula/value.h"

#include <algorithm>

namespace varnock {

FLValue FLValue::range(FLValue lower, FLValue upper, BYTE flags) {
    FLValue value;
    const FLValueKind elementKind = lower.isNone() ? upper.kind() : lower.kind();
    value.range_ = new FLRange{std::move(lower), std::move(upper), elementKind, flags, false};
    value.kind_ = FLValueKind::range;
    return value;
}

FLValue FLValue::array(FLValueKind elementKind, std::vector<FLValue> elements, FLValueKind rangeElementKind) {
    FLValue value;
    value.array_ = new FLArray{std::move(elements), elementKind, rangeElementKind};
    value.kind_ = FLValueKind::array;
    return value;
}

FLArray& FLValue::ownArray() {
    if (array_->uses > 1) {
        auto* copy = new FLArray{array_->elements, array_->elementKind, array_->rangeElementKind};
        --array_->uses;
        array_ = copy;
    }
    array_->index.reset();
    array_->searches = 0;
    return *array_;
}

void FLValue::release() noexcept {
    switch (kind_) {
        case FLValueKind::string:
            text_.~CString();
            break;
        case FLValueKind::range:
            delete range_;
            break;
        case FLValueKind::array:
            if (--array_->uses == 0) delete array_;
            break;
        default:
            break;
    }
}

void FLValue::share(const FLValue& other) {
    switch (other.kind_) {
        case FLValueKind::string:
            new (&text_) CString(other.text_);
            break;
        case FLValueKind::range:
            range_ = new FLRange(*other.range_);
            break;
        default:
            array_ = other.array_;
            ++array_->uses;
            break;
    }
    source_ = other.source_;
    kind_ = other.kind_;
}

FLValue defaultValue(FLValueKind kind) {
    switch (kind) {
        case FLValueKind::number:
            return FLValue::number(0);
        case FLValueKind::currency:
            return FLValue::currency(0);
        case FLValueKind::integer:
            return FLValue::integer(0);
        case FLValueKind::boolean:
            return FLValue::boolean(false);
        case FLValueKind::date:
            return FLValue::date(-1);
        case FLValueKind::time:
            return FLValue::time(-1);
        case FLValueKind::dateTime:
            return FLValue::dateTime(-1, -1);
        case FLValueKind::string:
            return FLValue::string({});
        default:
            return {};
    }
}

FLValueKind kindOfType(FLType::Code scalarType) {
    switch (scalarType) {
        case FLType::number:
            return FLValueKind::number;
        case FLType::currency:
            return FLValueKind::currency;
        case FLType::boolean:
            return FLValueKind::boolean;
        case FLType::date:
            return FLValueKind::date;
        case FLType::time:
            return FLValueKind::time;
        case FLType::dateTime:
            return FLValueKind::dateTime;
        case FLType::string:
            return FLValueKind::string;
        default:
            return FLValueKind::none;
    }
}

FLValue initialValue(FLType::Code type) {
    const FLValueKind element = kindOfType(FLType::baseOf(type));
    if (FLType::isRangeArray(type)) return FLValue::array(FLValueKind::range, {}, element);
    if (FLType::isArray(type)) return FLValue::array(element);
    if (FLType::isRangeType(type)) {
        return FLValue::range(defaultValue(element), defaultValue(element), rangeFlag::closed);
    }
    return defaultValue(element);
}

bool operator==(const FLValue& a, const FLValue& b) {
    if (a.kind() != b.kind()) return false;
    switch (a.kind()) {
        case FLValueKind::none:
            return true;
        case FLValueKind::number:
        case FLValueKind::currency:
            return a.engineNumber() == b.engineNumber();
        case FLValueKind::integer:
            return a.integerValue() == b.integerValue();
        case FLValueKind::boolean:
            return a.truth() == b.truth();
        case FLValueKind::date:
            return a.day() == b.day();
        case FLValueKind::time:
            return a.seconds() == b.seconds();
        case FLValueKind::dateTime:
            return a.day() == b.day() && a.seconds() == b.seconds();
        case FLValueKind::string:
            return a.text() == b.text();
        case FLValueKind::range:
            return a.asRange().flags == b.asRange().flags && a.asRange().lower == b.asRange().lower &&
                   a.asRange().upper == b.asRange().upper;
        case FLValueKind::array:
            return a.asArray().elementKind == b.asArray().elementKind &&
                   std::equal(a.asArray().elements.begin(), a.asArray().elements.end(),
                              b.asArray().elements.begin(), b.asArray().elements.end());
    }
    return false;
}

}  // namespace varnock
