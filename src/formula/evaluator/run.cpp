#include "formula/evaluator/run.h"

#include <cmath>

#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "platform/threads/job_cancel.h"

namespace varnock {

void FLEvaluator::Run::begin(RDFormulaFieldDefinitionBase* formula, bool caseSensitive,
                             const EvaluationContext& context) {
    formula_ = formula;
    context_ = context;
    caseSensitive_ = caseSensitive;
    source_ = {};
    lastError_ = errors::none;
    variables_ = evaluator_.environment_.getVariableSet();
    usedSlots_ = 0;
    slotsVersion_ = variables_ ? variables_->version() : 0;
    loopPasses_ = passesUntilLook_ = 0;
    loopLimit_ = defaultLoopLimit;
    givenArguments_ = 0;
    functionDepth_ = 0;
    stopped_ = false;
    if (formula) resetLocalVariables(*formula);
}

bool FLEvaluator::Run::mayLoopOn() noexcept {
    constexpr DWORD passesBetweenLooks = 1024;
    if (loopPasses_ >= loopLimit_ || isJobCancelled()) return false;
    passesUntilLook_ = loopPasses_ + std::min(passesBetweenLooks, loopLimit_ - loopPasses_);
    return true;
}

bool FLEvaluator::Run::raiseEndOfLoops() {
    return raiseError(isJobCancelled() ? errors::userCancelled : evaluationErrors::tooManyLoopPasses);
}

void FLEvaluator::Run::clearStack() noexcept {
    popDownTo(bottom());
}

bool FLEvaluator::Run::execute(const FLCode& code) {
    const Frame caller = frame_;
    const std::size_t count = code.references.size();
    frame_ = {&code, usedSlots_, top_, nullptr};
    usedSlots_ += count;
    if (slots_.size() < usedSlots_) slots_.resize(usedSlots_);
    frame_.slots = slots_.data() + frame_.firstSlot;
    std::fill_n(frame_.slots, count, nullptr);
    const bool succeeded = runInstructions(code);
    if (!succeeded || stopped_) popDownTo(frame_.base);
    usedSlots_ = frame_.firstSlot;
    frame_ = caller;
    frame_.slots = slots_.data() + frame_.firstSlot;
    return succeeded;
}

namespace {

// Returns the comparison that an instruction makes, regardless of the types of its operands.
FLComparison comparisonOf(FLOpcode code) noexcept {
    using enum FLOpcode;
    if (code == LikeString || code == LikeStringArray) return FLComparison::like;
    if (code == StartsWithString || code == StartsWithStringArray) return FLComparison::startsWith;
    if (code < LessNumbers || (code >= InNumberArray && code <= InStringArray)) return FLComparison::equal;
    return code < GreaterNumbers   ? FLComparison::less
           : code < StringContains ? FLComparison::greater
                                   : FLComparison::in;
}

// Whether the counter of a `for` loop has passed the last value. Ignores the small rounding errors that add
// up if the step is a decimal fraction.
inline bool isPast(double counter, double last, double step) noexcept {
    return (step >= 0 ? counter > last : counter < last) &&
           std::abs(counter - last) > 1e-6 * std::min(std::abs(step), 1.0);
}

}  // namespace

// Always inlined, because calls would make loops a fifth slower.
[[gnu::always_inline]] inline bool FLEvaluator::Run::step(const FLInstruction& one,
                                                          const FLInstruction*& next, const FLCode& code) {
    using enum FLOpcode;
    const FLOpcode opcode = one.code;
    const auto jump = [&] {
        next = code.instructions.data() + one.operand;
        return true;
    };
    switch (opcode) {
        case PushFieldValue:
            return pushField(RecordPlace::current, one.operand);
        case PushConstant:
            return push(code.constants[one.operand]);
        case PushVariable:
            return pushVariable(one.operand);
        case StoreVariable: {
            // Skips a `Pop` after the assignment and moves the value instead of copying it, because most
            // assignments are statements whose value isn't used.
            const bool isStatement = next->code == Pop;
            if (isStatement) ++next;
            return storeVariable(one.operand, isStatement);
        }
        case Pop:
            pop();
            return true;
        case PopValues:
            pop(one.count);
            return true;
        case Jump:
        case LoopJump:
            return jump();
        case JumpIfFalse:
            return (--top_)->truth() || jump();
        case LoopJumpIfFalse:
            if (!countPass()) return raiseEndOfLoops();
            return (--top_)->truth() || jump();
        case ForTest:
            if (!countPass()) return raiseEndOfLoops();
            return !isPast(top_[-3].engineNumber(), top_[-2].engineNumber(), top_[-1].engineNumber()) ||
                   jump();
        case ForStep:
            next = code.instructions.data() + one.extra;
            return stepCounter(one.operand);
        case SetLoopLimit:
            loopLimit_ = one.operand;
            passesUntilLook_ = 0;
            return push(FLValue::boolean(true));
        case SetNullTarget:
            frame_.nullTarget = code.instructions.data() + one.operand;
            return true;
        case ConcatenateStrings:
        case Concatenate:
            return concatenate(*next);
        case SubscriptString:
        case SubscriptStringRange:
        case SubscriptArray:
        case SubscriptArrayRange:
            return subscript(opcode);
        case SubscriptStringVar:
        case SubscriptStringRangeVar:
        case SubscriptArrayVar:
        case SubscriptArrayRangeVar:
            // Pushes the variable's value and moves it below the subscript, where `subscript` expects it.
            if (!pushVariable(one.operand)) return false;
            std::swap(top_[-1], top_[-2]);
            return subscript(opcode);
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
            return askAlert(opcode, one.operand);
        case Not:
            top_[-1].setTruth(!top_[-1].truth());
            settle(top_[-1]);
            return true;
        case NegateNumber:
        case NegateCurrency:
            top_[-1].setNumeric(opcode == NegateNumber ? FLValueKind::number : FLValueKind::currency,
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
            return makeRangeOnTop(static_cast<BYTE>(one.operand));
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
            break;
    }
    // Comparisons, conversions and calculations with dates each have a range of codes. The switch has handled
    // all other instructions in these ranges.
    if (opcode >= EqualNumbers && opcode <= InStringRangeArray) return compare(comparisonOf(opcode));
    if (opcode >= ToRange && opcode <= DateRangeArrayToDateTimeRangeArray) return convert(opcode);
    if (opcode >= AddDateNumber && opcode <= SubtractDateTimeNumber) return computeWithDates(opcode);
    return raiseError(evaluationErrors::badCode);
}

bool FLEvaluator::Run::runInstructions(const FLCode& code) {
    for (const FLInstruction* next = code.instructions.data(); next->code != FLOpcode::End;) {
        const FLInstruction& one = *next++;
        source_ = one.source;
        if (step(one, next, code)) continue;
        if (!stopped_) return false;
        if (!frame_.nullTarget) return true;
        next = std::exchange(frame_.nullTarget, nullptr);
        stopped_ = false;
        popDownTo(frame_.base);
    }
    return top_ >= frame_.base || raiseError(evaluationErrors::badCode);
}

}  // namespace varnock
