// The types that formulas declare and compute. The codes are shared by parsers, compiler and variables.
#pragma once

#include "platform/base/types.h"

namespace varnock {

struct FLType {
    enum Code : LONG {
        none = 0,
        number,
        currency,
        boolean,
        date,
        time,
        dateTime,
        string,
        functionName = 8,
        numberRange,
        currencyRange,
        dateRange,
        timeRange,
        dateTimeRange,
        stringRange,
        numberArray,
        currencyArray,
        booleanArray,
        dateArray,
        timeArray,
        dateTimeArray,
        stringArray,
        numberRangeArray,
        currencyRangeArray,
        dateRangeArray,
        timeRangeArray,
        dateTimeRangeArray,
        stringRangeArray,
        noValue = 28,  // the type of statements, and of variables declared without a type
        noValueArray = 29
    };

    static constexpr bool isScalar(Code type) { return type >= number && type <= string; }
    static constexpr bool isRangeArray(Code type) {
        return type >= numberRangeArray && type <= stringRangeArray;
    }
    static constexpr bool isRangeType(Code type) {
        return (type >= numberRange && type <= stringRange) || isRangeArray(type);
    }
    static constexpr bool isArray(Code type) { return type >= numberArray && type <= stringRangeArray; }
    static constexpr bool isNumeric(Code type) { return baseOf(type) == number || baseOf(type) == currency; }
    static constexpr bool isDateLike(Code type) { return baseOf(type) == date || baseOf(type) == dateTime; }

    // Returns the scalar type inside a range, an array or an array of ranges, and every other code unchanged.
    static constexpr Code baseOf(Code type) {
        if (type >= numberRange && type <= stringRange) return fromRangeIndex(type - numberRange);
        if (type >= numberArray && type <= stringArray) return static_cast<Code>(type - numberArray + number);
        if (isRangeArray(type)) return fromRangeIndex(type - numberRangeArray);
        return type;
    }
    // Returns the range type for a scalar, and the type of an array of ranges for an array. Booleans have no
    // ranges, so their result is `none`.
    static constexpr Code toRangeType(Code type) {
        if (isRangeType(type)) return type;
        const Code base = baseOf(type);
        if (!isScalar(base) || base == boolean) return none;
        const LONG index = base > boolean ? base - 2 : base - 1;
        return static_cast<Code>((isArray(type) ? numberRangeArray : numberRange) + index);
    }
    static constexpr Code toArrayType(Code type) {
        if (isArray(type)) return type;
        if (isScalar(type)) return static_cast<Code>(numberArray + (type - number));
        if (isRangeType(type)) return static_cast<Code>(numberRangeArray + (type - numberRange));
        return type == noValue || type == noValueArray ? noValueArray : none;
    }
    // Returns the type of an array's elements, or `none` for anything else.
    static constexpr Code elementOf(Code type) {
        if (type >= numberArray && type <= stringArray) return static_cast<Code>(type - numberArray + number);
        if (isRangeArray(type)) return static_cast<Code>(type - numberRangeArray + numberRange);
        return none;
    }

private:
    // Returns the scalar type for an index in the list of range types. The list has the same order as that of
    // the scalar types, but no booleans.
    static constexpr Code fromRangeIndex(LONG index) {
        return static_cast<Code>(index < 2 ? index + 1 : index + 2);
    }
};

}  // namespace varnock
