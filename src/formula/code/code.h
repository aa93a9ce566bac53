// Compiled formulas: instructions for a stack machine, read by the evaluator and by the analysis that decides
// which part of a selection the database can do.
#pragma once

#include <vector>

#include "formula/value.h"

namespace varnock {

class CZObject;

enum class FLOpcode : BYTE {
    End,
    PushVariable,
    PushConstant,
    PushPreviousValue,
    PushFieldValue,
    PushNextValue,
    Pop,
    StoreVariable,
    StoreArrayElement,
    EvaluateAfter,
    PreviousIsNull,
    IsNull,
    NextIsNull,
    IsAlertEnabled,
    IsAlertTriggered,
    AlertMessage,
    ToRange,
    ArrayToRangeArray,
    NumberToCurrency,
    NumberRangeToCurrencyRange,
    NumberArrayToCurrencyArray,
    NumberRangeArrayToCurrencyRangeArray,
    DateToDateTimeStart,
    DateToDateTimeEnd,
    DateRangeToDateTimeRange,
    DateArrayToDateTimeArray,
    DateRangeArrayToDateTimeRangeArray,
    NegateNumber,
    NegateCurrency,
    AddNumbers,
    AddCurrency,
    AddDateNumber,
    AddDateTime,
    AddTimeNumber,
    AddDateTimeNumber,
    ConcatenateStrings,
    ConcatenateArrays,
    SubtractNumbers,
    SubtractCurrency,
    SubtractDates,
    SubtractTimes,
    SubtractDateTimes,
    SubtractDateNumber,
    SubtractTimeNumber,
    SubtractDateTimeNumber,
    MultiplyNumbers,
    MultiplyCurrency,
    DivideNumbers,
    DivideCurrencies,
    DivideCurrencyByNumber,
    Power,
    IntegerDivideNumbers,
    IntegerDivideCurrencies,
    IntegerDivideCurrencyByNumber,
    ModNumbers,
    ModCurrencies,
    ModCurrencyByNumber,
    Concatenate,
    PercentNumbers,
    PercentCurrencies,
    EqualNumbers,
    EqualCurrencies,
    EqualBooleans,
    EqualDates,
    EqualTimes,
    EqualDateTimes,
    LikeString,
    LikeStringArray,
    StartsWithString,
    StartsWithStringArray,
    EqualStrings,
    LessNumbers,
    LessNumberRange,
    LessCurrencies,
    LessCurrencyRange,
    LessDates,
    LessTimes,
    LessDateTimes,
    LessDateRange,
    LessTimeRange,
    LessRange,
    LessStrings,
    LessStringRange,
    GreaterNumbers,
    GreaterNumberRange,
    GreaterCurrencies,
    GreaterCurrencyRange,
    GreaterDates,
    GreaterTimes,
    GreaterDateTimes,
    GreaterDateRange,
    GreaterRange,
    GreaterDateTimeRange,
    GreaterStrings,
    GreaterStringRange,
    StringContains,
    InNumberRange,
    InCurrencyRange,
    InDateRange,
    InTimeRange,
    InDateTimeRange,
    InStringRange,
    InNumberArray,
    InCurrencyArray,
    InBooleanArray,
    InDateArray,
    InTimeArray,
    InDateTimeArray,
    InStringArray,
    InNumberRangeArray,
    InCurrencyRangeArray,
    InDateRangeArray,
    InTimeRangeArray,
    InDateTimeRangeArray,
    InStringRangeArray,
    MakeRange,
    Not,
    CallFunction,
    EnterFunction,
    SubscriptString,
    SubscriptStringRange,
    SubscriptArray,
    SubscriptArrayRange,
    SubscriptStringVar,
    SubscriptStringRangeVar,
    SubscriptArrayVar,
    SubscriptArrayRangeVar,
    MakeArray,
    JumpIfFalse,
    Jump,
    LoopJumpIfFalse,
    ForTest,
    ForStep,
    PopValues,
    LoopJump,
    Redim,
    RedimPreserve,
    SetLoopLimit,
    // Sets where the formula continues if it reads a null, which would otherwise end it without a result.
    SetNullTarget
};

// Returns the instruction `steps` after `first`. Instructions of one family are in the order of their types.
constexpr FLOpcode operator+(FLOpcode first, LONG steps) {
    return static_cast<FLOpcode>(static_cast<LONG>(first) + steps);
}

struct FLInstruction {
    FLOpcode code = FLOpcode::End;
    FLValue::Source source;  // the place in the formula text
    // Depends on the instruction: the target of a jump, an index into the code's references, constants or
    // parameters, the number of a built-in function, the type of an array, the flags of a range, or the limit
    // of loop passes.
    DWORD operand = 0;
    DWORD count = 0;  // of arguments, parameters, elements or values
    // In a call, the index of the custom function in the references, or the number of the library function.
    // In `EnterFunction`, how many parameters are optional. In `ForStep`, the index of the loop's `ForTest`.
    DWORD extra = 0;

    friend bool operator==(const FLInstruction& a, const FLInstruction& b) = default;
};

class FLCode {
public:
    std::vector<FLInstruction> instructions;
    std::vector<FLValue> constants;
    // The variables, fields, alerts and custom functions that the instructions use. They outlive the code,
    // because the formula also refers to them.
    std::vector<CZObject*> references;
    // The parameters of a custom function, from the last to the first, each as the index of its variable in
    // `references`.
    std::vector<DWORD> parameters;

    friend bool operator==(const FLCode& a, const FLCode& b) = default;
};

}  // namespace varnock
