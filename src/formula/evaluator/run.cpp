#include "formula/evaluator/run.h"

#include <cmath>

#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/library/text_conversion.h"

namespace varnock {

void FLEvaluator::Run::begin(RDFormulaFieldDefinitionBase* formula, bool caseSensitive,
                             const EvaluationContext& context) {
    clearStack();
    formula_ = formula;
    context_ = context;
    caseSensitive_ = caseSensitive;
    source_ = {};
    lastError_ = errors::none;
    variables_ = evaluator_.environment_.getVariableSet();
    slots_.clear();
    loopPasses_ = 0;
    loopLimit_ = defaultLoopLimit;
    givenArguments_ = 0;
    functionDepth_ = 0;
    stopped_ = false;
    if (formula) resetLocalVariables(*formula);
}

void FLEvaluator::Run::clearStack() noexcept {
    pop(static_cast<std::size_t>(top_ - stack_.get()));
}

bool FLEvaluator::Run::execute(const FLCode& code) {
    const FLCode::Program& program = programOf(code);
    if (!program.isSound) return raiseError(evaluationErrors::badCode, {});
    const Frame caller = frame_;
    frame_ = {&code, slots_.size(), top_};
    slots_.resize(slots_.size() + code.references().size(), nullptr);
    const bool succeeded = runInstructions(program);
    if (!succeeded || stopped_) pop(static_cast<std::size_t>(top_ - frame_.base));
    slots_.resize(frame_.firstSlot);
    frame_ = caller;
    return succeeded;
}

bool FLEvaluator::Run::push(FLValue value) {
    if (top_ == limit_) return raiseError(evaluationErrors::tooComplex, {});
    settle(value);
    *top_++ = std::move(value);
    return true;
}

void FLEvaluator::Run::pop(std::size_t count) noexcept {
    // Values that own memory give it back; the others may stay behind the top.
    for (; count > 0; --count) {
        --top_;
        if (top_->kind() >= FLValueKind::string) *top_ = FLValue();
    }
}

template <typename Operation>
inline bool FLEvaluator::Run::calculate(Operation operation) {
    FLValue& left = top_[-2];
    const FLValue& right = top_[-1];
    if (!left.isNumeric() || !right.isNumeric()) return raiseError(evaluationErrors::badCode, {});
    const double result = operation(left.engineNumber(), right.engineNumber());
    if (!std::isfinite(result)) return raiseError(evaluationErrors::numericOverflow, {});
    --top_;
    left.setNumeric(FLValueKind::number, result);
    settle(left);
    return true;
}

bool FLEvaluator::Run::runInstructions(const FLCode::Program& program) {
    const FLInstruction* const first = program.instructions.data();
    const FLInstruction* const behind = first + program.instructions.size();
    for (const FLInstruction* next = first; next != behind;) {
        const FLInstruction& one = *next++;
        source_ = {one.start, one.end};
        switch (one.code) {
            case FLOpcode::End:
                break;
            case FLOpcode::PushNumber:
            case FLOpcode::PushCurrency:
                if (!pushNumber(
                        one.code == FLOpcode::PushNumber ? FLValueKind::number : FLValueKind::currency,
                        one.number)) {
                    return false;
                }
                break;
            case FLOpcode::PushBoolean:
                if (!push(FLValue::boolean(one.small != 0))) return false;
                break;
            case FLOpcode::PushInteger:
            case FLOpcode::PushDate:
            case FLOpcode::PushTime:
            case FLOpcode::PushDateTime:
            case FLOpcode::PushString:
            case FLOpcode::PushNumberRange:
            case FLOpcode::PushCurrencyRange:
            case FLOpcode::PushIntegerRange:
            case FLOpcode::PushDateRange:
            case FLOpcode::PushTimeRange:
            case FLOpcode::PushDateTimeRange:
            case FLOpcode::PushStringRange:
                if (!push(program.constants[one.operand])) return false;
                break;
            case FLOpcode::PushVariable:
                if (const FLFormulaVariableValue* known = knownNumber(one.operand)) {
                    // Sums are what loops do most: the variable needn't go over the stack for them.
                    if (next != behind && next->code == FLOpcode::AddNumbers && top_ > frame_.base &&
                        top_[-1].kind() == FLValueKind::number) {
                        const double sum = top_[-1].engineNumber() + known->value.engineNumber();
                        if (std::isfinite(sum)) {
                            source_ = {next->start, next->end};
                            top_[-1].setNumeric(FLValueKind::number, sum);
                            settle(top_[-1]);
                            ++next;
                            break;
                        }
                    }
                    if (!pushNumber(FLValueKind::number, known->value.engineNumber())) return false;
                } else if (!pushVariable(one.operand)) {
                    return false;
                }
                break;
            case FLOpcode::StoreVariable: {
                FLFormulaVariableValue* known = knownNumber(one.operand);
                if (known && !known->isShared() && top_[-1].kind() == FLValueKind::number) {
                    known->value.setNumeric(FLValueKind::number, top_[-1].engineNumber());
                    known->value.setSource(source_);
                    // Most assignments are statements whose value nobody wants.
                    if (next != behind && next->code == FLOpcode::Pop) {
                        --top_;
                        ++next;
                    } else {
                        settle(top_[-1]);
                    }
                } else if (!storeVariable(one.operand)) {
                    return false;
                }
                break;
            }
            case FLOpcode::PushFieldValue:
                if (!pushField(RecordPlace::current, one.operand)) return false;
                if (stopped_) return true;
                break;
            case FLOpcode::Pop:
                pop();
                break;
            case FLOpcode::PopValues:
                pop(one.small);
                break;
            case FLOpcode::AddNumbers:
                if (!calculate([](double a, double b) { return a + b; })) return false;
                break;
            case FLOpcode::SubtractNumbers:
                if (!calculate([](double a, double b) { return a - b; })) return false;
                break;
            case FLOpcode::MultiplyNumbers:
                if (!calculate([](double a, double b) { return a * b / 100.0; })) return false;
                break;
            case FLOpcode::EqualNumbers:
            case FLOpcode::LessNumbers:
            case FLOpcode::GreaterNumbers:
            case FLOpcode::EqualCurrencies:
            case FLOpcode::LessCurrencies:
            case FLOpcode::GreaterCurrencies: {
                FLValue& left = top_[-2];
                const FLValue& right = top_[-1];
                if (!left.isNumeric() || !right.isNumeric()) return raiseError(evaluationErrors::badCode, {});
                const int order = compareNumbers(left.engineNumber(), right.engineNumber());
                const bool isEqual =
                    one.code == FLOpcode::EqualNumbers || one.code == FLOpcode::EqualCurrencies;
                const bool isLess = one.code == FLOpcode::LessNumbers || one.code == FLOpcode::LessCurrencies;
                --top_;
                left.setTruth(isEqual ? order == 0 : isLess ? order < 0 : order > 0);
                settle(left);
                break;
            }
            case FLOpcode::Not:
                top_[-1].setTruth(!top_[-1].truth());
                settle(top_[-1]);
                break;
            case FLOpcode::LoopJumpIfFalse:
                if (++loopPasses_ > loopLimit_) return raiseError(evaluationErrors::tooManyLoopPasses, {});
                [[fallthrough]];
            case FLOpcode::JumpIfFalse:
                --top_;
                if (!top_->truth()) next = first + one.operand;
                break;
            case FLOpcode::Jump:
            case FLOpcode::LoopJump:
                next = first + one.operand;
                break;
            case FLOpcode::ForTest: {
                if (++loopPasses_ > loopLimit_) return raiseError(evaluationErrors::tooManyLoopPasses, {});
                const double counter = top_[-3].engineNumber();
                const double last = top_[-2].engineNumber();
                if (top_[-1].engineNumber() >= 0 ? counter > last : counter < last)
                    next = first + one.operand;
                break;
            }
            case FLOpcode::ForStep: {
                FLFormulaVariableValue* known = knownNumber(one.operand);
                if (known && !known->isShared()) {
                    const double counter = known->value.engineNumber() + top_[-1].engineNumber();
                    known->value.setNumeric(FLValueKind::number, counter);
                    top_[-3].setNumeric(FLValueKind::number, counter);
                    if (next != behind && next->code == FLOpcode::LoopJump) next = first + next->operand;
                } else if (!stepCounter(one.operand)) {
                    return false;
                }
                break;
            }
            case FLOpcode::SetLoopLimit:
                loopLimit_ = one.operand;
                if (!push(FLValue::boolean(true))) return false;
                break;
            default:
                if (!runOther(one)) return false;
                if (stopped_) return true;
                break;
        }
    }
    return top_ >= frame_.base || raiseError(evaluationErrors::badCode, {});
}

bool FLEvaluator::Run::runOther(const FLInstruction& one) {
    using enum FLOpcode;
    const FLOpcode code = one.code;
    if (code >= EqualBooleans && code <= InStringRangeArray) {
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
    if (code >= AddDateNumber && code <= SubtractDateTimeNumber && code != SubtractCurrency &&
        code != ConcatenateStrings && code != ConcatenateArrays) {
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
        case NegateNumber:
        case NegateCurrency:
            top_[-1].setNumeric(code == NegateNumber ? FLValueKind::number : FLValueKind::currency,
                                -top_[-1].engineNumber());
            settle(top_[-1]);
            return true;
        case AddCurrency:
            return compute(FLArithmetic::add, FLValueKind::currency);
        case SubtractCurrency:
            return compute(FLArithmetic::subtract, FLValueKind::currency);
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
        case ConcatenateStrings:
        case Concatenate:
            return concatenate();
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

bool FLEvaluator::Run::concatenate() {
    // What is no text yet becomes one as ToText would write it.
    for (FLValue* side : {&top_[-2], &top_[-1]}) {
        if (side->kind() == FLValueKind::string) continue;
        CString text;
        if (!checked(valueToDisplayText(*side, text))) return false;
        *side = FLValue::string(std::move(text));
    }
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
            result = FLValue::number(dateTimeDaysBetween(left, right) * 100.0);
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
