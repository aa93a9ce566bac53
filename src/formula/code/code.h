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
    // Where the formula goes on when it next meets a null, which would otherwise be its result.
    SetNullTarget
};

// Instructions of one family stand in the order of their types.
constexpr FLOpcode operator+(FLOpcode first, LONG steps) {
    return static_cast<FLOpcode>(static_cast<LONG>(first) + steps);
}

struct FLInstruction {
    FLOpcode code = FLOpcode::End;
    FLValue::Source source;  // the place in the formula text
    // The instruction that a jump goes to, a place among the code's references, constants or parameters, a
    // built-in function, the type of an array, or the flags of a range.
    DWORD operand = 0;
    DWORD count = 0;  // of arguments, parameters, elements or values
    // In a call, the custom function among the references, or that of a library. Where a custom function
    // begins, how many of its parameters may be left out. Behind a pass of a `for` loop, its test.
    DWORD extra = 0;

    friend bool operator==(const FLInstruction& a, const FLInstruction& b) = default;
};

class FLCode {
public:
    std::vector<FLInstruction> instructions;
    std::vector<FLValue> constants;
    // Variables, fields, alerts and custom functions. They outlive the code, since the formula holds its
    // uses.
    std::vector<CZObject*> references;
    // Of a custom function, each as its variable's place among the references, from the last to the first.
    std::vector<DWORD> parameters;

    friend bool operator==(const FLCode& a, const FLCode& b) = default;
};

}  // namespace varnock
