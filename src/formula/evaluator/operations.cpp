// Operators, conversions and other operations on the values on the stack.
#include "formula/builtin_functions/text_conversion.h"
#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/run.h"

namespace varnock {

bool FLEvaluator::Run::compare(FLComparison code) {
    bool result = false;
    if (!compareValues(top_[-2], code, top_[-1], result, caseSensitive_)) {
        return raiseError(evaluationErrors::badCode);
    }
    pop(2);
    return push(FLValue::boolean(result));
}

bool FLEvaluator::Run::concatenate(const FLInstruction& next) {
    // Converts operands that aren't text to text, as ToText does.
    for (FLValue* side : {&top_[-2], &top_[-1]}) {
        if (side->kind() == FLValueKind::string) continue;
        CString text;
        if (!checked(valueToDisplayText(*side, text))) return false;
        *side = FLValue::string(std::move(text));
    }
    CString& text = top_[-2].text();
    const CString& added = top_[-1].text();
    if (std::int64_t{text.length()} + added.length() > maxTextLength)
        return raiseError(evaluationErrors::stringTooLong);
    if (next.code == FLOpcode::StoreVariable) makeRoomToGrow(next.operand, text);
    text.append(added);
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
            if (!value.isNumeric()) return raiseError(evaluationErrors::badCode);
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
        case FLOpcode::SubscriptStringVar:
            error = subscriptText(whole, index, result);
            break;
        case FLOpcode::SubscriptStringRange:
        case FLOpcode::SubscriptStringRangeVar:
            error = sliceText(whole, index, result);
            break;
        case FLOpcode::SubscriptArray:
        case FLOpcode::SubscriptArrayVar:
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
    if (count > static_cast<std::size_t>(top_ - frame_.base)) return raiseError(evaluationErrors::badCode);
    FLValue result;
    const ErrorNumber error = makeArray(type, top_ - count, count, result);
    pop(count);
    return checked(error) && push(std::move(result));
}

}  // namespace varnock
