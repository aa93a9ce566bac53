// Operators, conversions and what else instructions do with the values on the stack.
#include "formula/builtin_functions/text_conversion.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/run.h"

namespace varnock {

bool FLEvaluator::Run::operate(const FLInstruction& one) {
    using enum FLOpcode;
    const FLOpcode code = one.code;
    if (code >= EqualNumbers && code <= InStringRangeArray) {
        if (code >= InNumberArray && code <= InStringArray) return compare(FLComparison::equal);
        if (code >= StringContains) return compare(FLComparison::in);
        if (code >= GreaterNumbers) return compare(FLComparison::greater);
        if (code >= LessNumbers) return compare(FLComparison::less);
        if (code == LikeString || code == LikeStringArray) return compare(FLComparison::like);
        if (code == StartsWithString || code == StartsWithStringArray)
            return compare(FLComparison::startsWith);
        return compare(FLComparison::equal);
    }
    if (code >= ToRange && code <= DateRangeArrayToDateTimeRangeArray) return convert(code);
    if ((code >= AddDateNumber && code <= AddDateTimeNumber) ||
        (code >= SubtractDates && code <= SubtractDateTimeNumber)) {
        return computeWithDates(code);
    }
    if (code >= SubscriptString && code <= SubscriptArrayRangeVar) {
        if (code >= SubscriptStringVar) {
            // The variable's value goes below the index.
            if (!pushVariable(one.operand)) return false;
            std::swap(top_[-1], top_[-2]);
            return subscript(static_cast<FLOpcode>(static_cast<BYTE>(code) - 4));
        }
        return subscript(code);
    }
    switch (code) {
        case PushPreviousValue:
            return pushField(RecordPlace::previous, one.operand);
        case PushNextValue:
            return pushField(RecordPlace::next, one.operand);
        case StoreArrayElement:
            return storeElement(one.operand);
        case EvaluateAfter:
            return push(FLValue::number(0));
        case PreviousIsNull:
            return testNull(RecordPlace::previous, one.operand);
        case IsNull:
            return testNull(RecordPlace::current, one.operand);
        case NextIsNull:
            return testNull(RecordPlace::next, one.operand);
        case IsAlertEnabled:
        case IsAlertTriggered:
        case AlertMessage:
            return askAlert(code, one.operand);
        case Not:
            top_[-1].setTruth(!top_[-1].truth());
            settle(top_[-1]);
            return true;
        case NegateNumber:
        case NegateCurrency:
            top_[-1].setNumeric(code == NegateNumber ? FLValueKind::number : FLValueKind::currency,
                                -top_[-1].engineNumber());
            settle(top_[-1]);
            return true;
        case AddNumbers:
            return compute(FLArithmetic::add, FLValueKind::number);
        case AddCurrency:
            return compute(FLArithmetic::add, FLValueKind::currency);
        case SubtractNumbers:
            return compute(FLArithmetic::subtract, FLValueKind::number);
        case SubtractCurrency:
            return compute(FLArithmetic::subtract, FLValueKind::currency);
        case MultiplyNumbers:
            return compute(FLArithmetic::multiply, FLValueKind::number);
        case MultiplyCurrency:
            return compute(FLArithmetic::multiply, FLValueKind::currency);
        case DivideNumbers:
        case DivideCurrencies:
            return compute(FLArithmetic::divide, FLValueKind::number);
        case DivideCurrencyByNumber:
            return compute(FLArithmetic::divide, FLValueKind::currency);
        case IntegerDivideNumbers:
        case IntegerDivideCurrencies:
            return compute(FLArithmetic::integerDivide, FLValueKind::number);
        case IntegerDivideCurrencyByNumber:
            return compute(FLArithmetic::integerDivide, FLValueKind::currency);
        case ModNumbers:
            return compute(FLArithmetic::modulo, FLValueKind::number);
        case ModCurrencies:
        case ModCurrencyByNumber:
            return compute(FLArithmetic::modulo, FLValueKind::currency);
        case PercentNumbers:
        case PercentCurrencies:
            return compute(FLArithmetic::percent, FLValueKind::number);
        case Power: {
            double result = 0;
            if (!checked(computePower(top_[-2].engineNumber(), top_[-1].engineNumber(), result)))
                return false;
            pop();
            top_[-1].setNumeric(FLValueKind::number, result);
            settle(top_[-1]);
            return true;
        }
        case ConcatenateArrays: {
            FLValue result;
            if (!checked(concatenateArrays(top_[-2], top_[-1], result))) return false;
            pop(2);
            return push(std::move(result));
        }
        case MakeRange:
            return makeRangeOnTop(one.small);
        case MakeArray:
            return makeArrayOnTop(static_cast<FLType::Code>(one.operand), one.count);
        case CallFunction:
            return callFunction(one);
        case EnterFunction:
            return enterFunction(one);
        case Redim:
            return redimension(one.operand, false);
        case RedimPreserve:
            return redimension(one.operand, true);
        default:
            return raiseError(evaluationErrors::badCode, {});
    }
}

bool FLEvaluator::Run::compute(FLArithmetic operation, FLValueKind kind) {
    FLValue& left = top_[-2];
    if (!left.isNumeric() || !top_[-1].isNumeric()) return raiseError(evaluationErrors::badCode, {});
    double result = 0;
    if (!checked(computeBinary(operation, left.engineNumber(), top_[-1].engineNumber(), result)))
        return false;
    pop();
    left.setNumeric(kind, result);
    settle(left);
    return true;
}

bool FLEvaluator::Run::compare(FLComparison code) {
    bool result = false;
    if (!compareValues(top_[-2], code, top_[-1], result, caseSensitive_)) {
        return raiseError(evaluationErrors::badCode, {});
    }
    pop(2);
    return push(FLValue::boolean(result));
}

bool FLEvaluator::Run::concatenate(const FLInstruction& next) {
    // What is no text yet becomes one as ToText would write it.
    for (FLValue* side : {&top_[-2], &top_[-1]}) {
        if (side->kind() == FLValueKind::string) continue;
        CString text;
        if (!checked(valueToDisplayText(*side, text))) return false;
        *side = FLValue::string(std::move(text));
    }
    if (next.code == FLOpcode::StoreVariable) makeRoomToGrow(next.operand, top_[-2], top_[-1]);
    if (!checked(concatenateTexts(top_[-2], top_[-1]))) return false;
    pop();
    settle(top_[-1]);
    return true;
}

bool FLEvaluator::Run::convert(FLOpcode code) {
    const auto rangeToCurrency = [](FLValue& range) {
        FLRange& bounds = range.asRange();
        bounds.lower.setNumeric(FLValueKind::currency, bounds.lower.engineNumber());
        bounds.upper.setNumeric(FLValueKind::currency, bounds.upper.engineNumber());
        bounds.elementKind = FLValueKind::currency;
    };
    const auto eachElement = [](FLValue& array, auto change) {
        for (FLValue& element : array.ownArray().elements) change(element);
    };
    FLValue& value = top_[-1];
    switch (code) {
        case FLOpcode::ToRange:
        case FLOpcode::ArrayToRangeArray:
            value = toRangeValue(value);
            break;
        case FLOpcode::NumberToCurrency:
            if (!value.isNumeric()) return raiseError(evaluationErrors::badCode, {});
            value.setNumeric(FLValueKind::currency, value.engineNumber());
            break;
        case FLOpcode::NumberRangeToCurrencyRange:
            rangeToCurrency(value);
            break;
        case FLOpcode::NumberArrayToCurrencyArray:
            eachElement(value,
                        [](FLValue& one) { one.setNumeric(FLValueKind::currency, one.engineNumber()); });
            value.ownArray().elementKind = FLValueKind::currency;
            break;
        case FLOpcode::NumberRangeArrayToCurrencyRangeArray:
            eachElement(value, rangeToCurrency);
            value.ownArray().rangeElementKind = FLValueKind::currency;
            break;
        case FLOpcode::DateToDateTimeStart:
            value = FLValue::dateTime(value.day(), 0);
            break;
        case FLOpcode::DateToDateTimeEnd:
            value = FLValue::dateTime(value.day(), 86399);
            break;
        case FLOpcode::DateRangeToDateTimeRange:
            value = dateRangeToDateTimes(value);
            break;
        case FLOpcode::DateArrayToDateTimeArray:
            eachElement(value, [](FLValue& one) { one = FLValue::dateTime(one.day(), 0); });
            value.ownArray().elementKind = FLValueKind::dateTime;
            break;
        default:
            eachElement(value, [](FLValue& one) { one = dateRangeToDateTimes(one); });
            value.ownArray().rangeElementKind = FLValueKind::dateTime;
            break;
    }
    settle(value);
    return true;
}

bool FLEvaluator::Run::computeWithDates(FLOpcode code) {
    const FLValue& left = top_[-2];
    const FLValue& right = top_[-1];
    FLValue result;
    ErrorNumber error;
    switch (code) {
        case FLOpcode::AddDateNumber:
            error = addDays(left, right, 1, result);
            break;
        case FLOpcode::SubtractDateNumber:
            error = addDays(left, right, -1, result);
            break;
        case FLOpcode::AddDateTime:
            result = FLValue::dateTime(left.day(), right.seconds());
            break;
        case FLOpcode::AddTimeNumber:
            error = addSeconds(left, right, 1, result);
            break;
        case FLOpcode::SubtractTimeNumber:
            error = addSeconds(left, right, -1, result);
            break;
        case FLOpcode::AddDateTimeNumber:
            error = addToDateTime(left, right, 1, result);
            break;
        case FLOpcode::SubtractDateTimeNumber:
            error = addToDateTime(left, right, -1, result);
            break;
        case FLOpcode::SubtractDates:
            result = FLValue::number(daysBetween(left, right) * 100.0);
            break;
        case FLOpcode::SubtractTimes:
            result = FLValue::number(secondsBetween(left, right) * 100.0);
            break;
        case FLOpcode::SubtractDateTimes:
            result = FLValue::number(dateTimeDaysBetween(left, right));
            break;
        default:
            error = evaluationErrors::badCode;
            break;
    }
    if (!checked(error)) return false;
    pop(2);
    return push(std::move(result));
}

bool FLEvaluator::Run::subscript(FLOpcode code) {
    const FLValue& whole = top_[-2];
    const FLValue& index = top_[-1];
    FLValue result;
    ErrorNumber error;
    switch (code) {
        case FLOpcode::SubscriptString:
            error = subscriptText(whole, index, result);
            break;
        case FLOpcode::SubscriptStringRange:
            error = sliceText(whole, index, result);
            break;
        case FLOpcode::SubscriptArray:
            error = subscriptArray(whole, index, result);
            break;
        default:
            error = sliceArray(whole, index, result);
            break;
    }
    if (!checked(error)) return false;
    pop(2);
    return push(std::move(result));
}

bool FLEvaluator::Run::makeRangeOnTop(BYTE flags) {
    FLValue upper;
    FLValue lower;
    if (!(flags & rangeFlag::noUpper)) upper = std::move(*--top_);
    if (!(flags & rangeFlag::noLower)) lower = std::move(*--top_);
    FLValue result;
    return checked(makeRange(std::move(lower), std::move(upper), flags, result)) && push(std::move(result));
}

bool FLEvaluator::Run::makeArrayOnTop(FLType::Code type, std::size_t count) {
    if (count > static_cast<std::size_t>(top_ - frame_.base))
        return raiseError(evaluationErrors::badCode, {});
    FLValue result;
    const ErrorNumber error = makeArray(type, top_ - count, count, result);
    pop(count);
    return checked(error) && push(std::move(result));
}

}  // namespace varnock
