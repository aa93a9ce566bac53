#include "formula/function_libraries/library_types.h"

#include <algorithm>
#include <iterator>

#include "formula/compiler/compiler_errors.h"
#include "formula/function_libraries/manager_entries.h"

namespace varnock {

namespace {

using enum FLType::Code;

// The formula types for the library's return types. The first element is for return type 1.
constexpr FLType::Code returnTypes[] = {string,
                                        number,
                                        date,
                                        boolean,
                                        currency,
                                        dateRange,
                                        numberRange,
                                        currencyRange,
                                        stringRange,
                                        stringArray,
                                        numberArray,
                                        dateArray,
                                        booleanArray,
                                        currencyArray,
                                        time,
                                        dateTime,
                                        timeRange,
                                        dateTimeRange,
                                        timeArray,
                                        dateTimeArray,
                                        numberRangeArray,
                                        currencyRangeArray,
                                        dateRangeArray,
                                        timeRangeArray,
                                        dateTimeRangeArray,
                                        stringRangeArray};

// The library's parameter types, by formula type. 0 if a formula type has none.
constexpr BYTE parameterTypes[] = {0,
                                   fxNumber,
                                   fxCurrency,
                                   fxBoolean,
                                   fxDate,
                                   fxTime,
                                   fxDateTime,
                                   fxString,
                                   0,
                                   fxNumberRange,
                                   fxCurrencyRange,
                                   fxDateRange,
                                   fxTimeRange,
                                   fxDateTimeRange,
                                   fxStringRange,
                                   fxNumberArray,
                                   fxCurrencyArray,
                                   fxBooleanArray,
                                   fxDateArray,
                                   fxTimeArray,
                                   fxDateTimeArray,
                                   fxStringArray,
                                   fxNumberRangeArray,
                                   fxCurrencyRangeArray,
                                   fxDateRangeArray,
                                   fxTimeRangeArray,
                                   fxDateTimeRangeArray,
                                   fxStringRangeArray};

// Whether a library's parameter accepts both numbers and currency. The code of each such type is one above
// that for currency, and two above that for numbers.
constexpr bool isAmount(LONG declared) noexcept {
    return declared == fxAmount || declared == fxAmountRange || declared == fxAmountArray ||
           declared == fxAmountRangeArray;
}

}  // namespace

FLType::Code toFormulaTypeCode(LONG returnType) noexcept {
    const bool isKnown = returnType >= 1 && returnType <= static_cast<LONG>(std::size(returnTypes));
    return isKnown ? returnTypes[returnType - 1] : none;
}

bool isStringReturnType(LONG returnType) noexcept {
    return FLType::baseOf(toFormulaTypeCode(returnType)) == string;
}

LONG toLibraryTypeCode(FLType::Code type) noexcept {
    return type >= 0 && type < static_cast<LONG>(std::size(parameterTypes)) ? parameterTypes[type] : 0;
}

LONG passedType(LONG declared) noexcept {
    return isAmount(declared) ? declared - 1 : declared;
}

ErrorNumber checkUserArgument(LONG declared, FLType::Code type) noexcept {
    const LONG passed = passedType(declared);
    const auto wanted = static_cast<FLType::Code>(std::ranges::find(parameterTypes, passed) - parameterTypes);
    if (wanted == none || wanted == std::ssize(parameterTypes)) return compilerErrors::badTree;
    const LONG given = toLibraryTypeCode(type);
    if (given == passed || (isAmount(declared) && given == passed - 1)) return errors::none;
    return wanted == stringRange ? compilerErrors::stringRequired : requiredTypeError(wanted);
}

}  // namespace varnock
