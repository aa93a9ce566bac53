// Compiled formulas: instructions for a stack machine, read by the evaluator and by the analysis that decides
// which part of a selection the database can do.
#pragma once

#include <memory>
#include <vector>

#include "platform/base/types.h"

namespace varnock {

class CZObject;

enum class FLOpcode : BYTE {
    End = 0,
    PushVariable,
    PushNumber,
    PushCurrency,
    PushInteger,
    PushBoolean,
    PushDate,
    PushTime,
    PushDateTime,
    PushString,
    PushNumberRange,
    PushCurrencyRange,
    PushIntegerRange,
    PushDateRange,
    PushTimeRange,
    PushDateTimeRange,
    PushStringRange,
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
    MultiplyNumbers = 60,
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
static_assert(static_cast<int>(FLOpcode::PushStringRange) == 16 &&
              static_cast<int>(FLOpcode::ToRange) == 30 &&
              static_cast<int>(FLOpcode::SubtractDateTimeNumber) == 58 &&
              static_cast<int>(FLOpcode::EqualStrings) == 85 &&
              static_cast<int>(FLOpcode::InStringRangeArray) == 129 &&
              static_cast<int>(FLOpcode::CallFunction) == 132 &&
              static_cast<int>(FLOpcode::SetLoopLimit) == 152);

// Instructions of one family stand in the order of their types.
constexpr FLOpcode operator+(FLOpcode first, LONG steps) {
    return static_cast<FLOpcode>(static_cast<LONG>(first) + steps);
}

// Those whose operand is a place in the code.
constexpr bool isJump(FLOpcode code) noexcept {
    return (code >= FLOpcode::JumpIfFalse && code <= FLOpcode::ForTest) || code == FLOpcode::LoopJump ||
           code == FLOpcode::SetNullTarget;
}

// Every instruction is the opcode, the u32 start and end of its place in the formula text, and its operands,
// little-endian and unaligned. Variables, fields, alerts and custom functions are named by their index among
// the code's references; the objects outlive the code, since the formula holds its uses.
class FLCode {
public:
    static constexpr std::size_t headSize = 9;

    FLCode(std::vector<BYTE> bytes, std::vector<CZObject*> references)
        : bytes_(std::move(bytes)), references_(std::move(references)) {}

    const std::vector<BYTE>& bytes() const noexcept { return bytes_; }
    const std::vector<CZObject*>& references() const noexcept { return references_; }
    CZObject* reference(DWORD index) const noexcept { return references_[index]; }
    friend bool operator==(const FLCode& a, const FLCode& b) {
        return a.bytes_ == b.bytes_ && a.references_ == b.references_;
    }

    // The evaluator keeps its own decoded form here (evaluator/program.h).
    struct Program;
    mutable std::shared_ptr<const Program> program;

private:
    std::vector<BYTE> bytes_;
    std::vector<CZObject*> references_;
};

}  // namespace varnock
