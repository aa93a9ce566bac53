#include "formula/value_parts.h"

#include "formula/evaluator/collections.h"

namespace varnock {

namespace {

FLType::Code typeOfKind(FLValueKind kind) noexcept {
    switch (kind) {
        case FLValueKind::number:
            return FLType::number;
        case FLValueKind::currency:
            return FLType::currency;
        case FLValueKind::boolean:
            return FLType::boolean;
        case FLValueKind::date:
            return FLType::date;
        case FLValueKind::time:
            return FLType::time;
        case FLValueKind::dateTime:
            return FLType::dateTime;
        case FLValueKind::string:
            return FLType::string;
        default:
            return FLType::none;
    }
}

void addParts(const FLValue& value, FLValueParts& parts) {
    if (value.kind() != FLValueKind::range) {
        parts.scalars.push_back(value);
        return;
    }
    const FLRange& range = value.asRange();
    for (const FLValue* bound : {&range.lower, &range.upper}) {
        parts.scalars.push_back(bound->isNone() ? defaultValue(range.elementKind) : *bound);
    }
    parts.rangeFlags.push_back(range.flags);
}

}  // namespace

FLType::Code typeOfValue(const FLValue& value) noexcept {
    if (value.kind() == FLValueKind::range)
        return FLType::toRangeType(typeOfKind(value.asRange().elementKind));
    if (value.kind() != FLValueKind::array) return typeOfKind(value.kind());
    const FLArray& array = value.asArray();
    const bool isOfRanges = array.elementKind == FLValueKind::range;
    const FLType::Code element = typeOfKind(isOfRanges ? array.rangeElementKind : array.elementKind);
    return FLType::toArrayType(isOfRanges ? FLType::toRangeType(element) : element);
}

FLValueParts takeApart(const FLValue& value) {
    FLValueParts parts;
    if (value.kind() == FLValueKind::array) {
        for (const FLValue& element : value.asArray().elements) addParts(element, parts);
    } else if (!value.isNone()) {
        addParts(value, parts);
    }
    return parts;
}

ErrorNumber putTogether(FLType::Code type, FLValueParts parts, FLValue& value) {
    std::vector<FLValue> elements;
    if (FLType::isRangeType(type)) {
        for (std::size_t i = 0; i + 1 < parts.scalars.size(); i += 2) {
            const BYTE flags = i / 2 < parts.rangeFlags.size() ? parts.rangeFlags[i / 2] : rangeFlag::closed;
            if (ErrorNumber error = makeRange(std::move(parts.scalars[i]), std::move(parts.scalars[i + 1]),
                                              flags, elements.emplace_back())) {
                return error;
            }
        }
    } else {
        elements = std::move(parts.scalars);
    }
    if (FLType::isArray(type)) {
        const FLValueKind kind = kindOfType(FLType::baseOf(type));
        value = FLType::isRangeArray(type) ? FLValue::array(FLValueKind::range, std::move(elements), kind)
                                           : FLValue::array(kind, std::move(elements));
    } else {
        value = elements.empty() ? FLValue() : std::move(elements.front());
    }
    return errors::none;
}

}  // namespace varnock
