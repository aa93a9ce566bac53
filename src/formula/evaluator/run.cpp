#include "formula/evaluator/run.h"

#include <cmath>

#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"
#include "platform/base/decimal_sum.h"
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
    return raiseError(isJobCancelled() ? errors::userCancelled : evaluationErrors::tooManyLoopPasses, {});
}

void FLEvaluator::Run::clearStack() noexcept {
    popDownTo(bottom());
}

bool FLEvaluator::Run::execute(const FLCode& code) {
    const FLCode::Program& program = programOf(code);
    if (!program.isSound) return raiseError(evaluationErrors::badCode, {});
    const Frame caller = frame_;
    const std::size_t count = code.references().size();
    frame_ = {&code, usedSlots_, top_, nullptr};
    usedSlots_ += count;
    if (slots_.size() < usedSlots_) slots_.resize(usedSlots_);
    frame_.slots = slots_.data() + frame_.firstSlot;
    std::fill_n(frame_.slots, count, Slot());
    const bool succeeded = runInstructions(program);
    if (!succeeded || stopped_) popDownTo(frame_.base);
    usedSlots_ = frame_.firstSlot;
    frame_ = caller;
    frame_.slots = slots_.data() + frame_.firstSlot;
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

namespace {

// The processor foretells where a jump goes, but it would have to wait for an address that was chosen. This
// makes the compiler jump.
inline bool jumps(bool condition) noexcept {
    return __builtin_expect_with_probability(condition, 1, 0.999);
}

// Many steps of a decimal fraction end a little beside the last value that is meant.
inline bool isPast(double counter, double last, double step) noexcept {
    return (step >= 0 ? counter > last : counter < last) &&
           std::abs(counter - last) > 1e-6 * std::min(std::abs(step), 1.0);
}

}  // namespace

// The steps that formulas take most. They work on copies of the run's members, which the compiler can keep in
// registers.
class FLEvaluator::Run::Steps {
public:
    explicit Steps(Run& run) : run_(run) { resume(); }

    // Between `pause` and `resume`, the run's own members are up to date.
    void pause(const FLInstruction& one) noexcept {
        run_.top_ = top_;
        run_.source_ = {one.start, one.end};
    }
    void resume() noexcept {
        top_ = run_.top_;
        slots_ = run_.frame_.slots;
    }

    bool pushNumber(const FLInstruction& one, double number) noexcept {
        if (top_ == run_.limit_) return false;
        top_->setNumeric(one.kind, number);
        top_->setSource({one.start, one.end});
        ++top_;
        return true;
    }
    bool pushTruth(const FLInstruction& one, bool value) noexcept {
        if (top_ == run_.limit_) return false;
        top_->setTruth(value);
        top_->setSource({one.start, one.end});
        ++top_;
        return true;
    }
    bool pushKnown(const FLInstruction& one) noexcept {
        FLValue* top = top_;
        double number = 0;
        return take(one, one.right, one.rightReference, top, number) && pushNumber(one, number);
    }
    bool popTruth() noexcept { return (--top_)->truth(); }

    bool assign(const FLInstruction& one) noexcept {
        FLValue* top = top_;
        double number = 0;
        FLValue* target = slots_[one.operand].target;
        if (!target || !take(one, one.right, one.rightReference, top, number)) return false;
        target->setNumeric(one.kind, number);
        return true;
    }

    template <typename Operation>
    bool calculate(const FLInstruction& one, Operation operation) noexcept {
        FLValue* top = top_;
        double left = 0;
        double right = 0;
        if (!takeBoth(one, top, left, right)) return false;
        const double result = operation(left, right);
        if (!std::isfinite(result)) return false;
        if (one.result == FLInstruction::Result::variable) {
            FLValue* target = slots_[one.operand].target;
            if (!target) return false;
            target->setNumeric(one.kind, result);
            top_ = top;
            return true;
        }
        if (top == run_.limit_) return false;
        top_ = top;
        return pushNumber(one, result);
    }

    // Answers where the program goes on; none when the step can't be taken.
    template <typename Relation>
    const FLInstruction* decide(const FLInstruction& one, Relation relation) noexcept {
        FLValue* top = top_;
        double left = 0;
        double right = 0;
        if (!takeBoth(one, top, left, right)) return nullptr;
        const bool holds = relation(compareNumbers(left, right));
        if (one.result == FLInstruction::Result::branch) {
            if (one.countsPass && !run_.countPass()) return nullptr;
            top_ = top;
            return jumps(holds) ? one.target : one.otherwise;
        }
        if (top == run_.limit_) return nullptr;
        top_ = top;
        pushTruth(one, holds);
        return &one + 1;
    }

    // Below the top are the counter, the last value and the step of the loop.
    const FLInstruction* startNextPass(const FLInstruction& one) noexcept {
        FLValue* variable = slots_[one.operand].target;
        if (!variable || !run_.countPass()) return nullptr;
        const double step = top_[-1].engineNumber();
        const double last = top_[-2].engineNumber();
        const double counter = variable->engineNumber() + step;
        variable->setNumeric(FLValueKind::number, counter);
        top_[-3].setNumeric(FLValueKind::number, counter);
        return jumps(!isPast(counter, last, step)) ? one.target : one.otherwise;
    }

private:
    using Operand = FLInstruction::Operand;

    bool take(const FLInstruction& one, Operand operand, DWORD reference, FLValue*& top,
              double& number) const noexcept {
        if (operand == Operand::variable) {
            const FLValue* known = slots_[reference].number;
            if (!known) return false;
            number = known->engineNumber();
        } else if (operand == Operand::constant) {
            number = one.number;
        } else if (operand == Operand::field) {
            number = slots_[reference].fieldNumber;
            return !std::isnan(number);
        } else {
            if (!(--top)->isNumeric()) return false;
            number = top->engineNumber();
        }
        return true;
    }
    bool takeBoth(const FLInstruction& one, FLValue*& top, double& left, double& right) const noexcept {
        return take(one, one.right, one.rightReference, top, right) &&
               take(one, one.left, one.leftReference, top, left);
    }

    Run& run_;
    FLValue* top_;
    const Slot* slots_;
};

bool FLEvaluator::Run::runInstructions(const FLCode::Program& program) {
    Steps steps(*this);
    const FLInstruction* next = program.instructions.data();
    for (;;) {
        const FLInstruction& one = *next;
        const FLInstruction* following = &one + 1;
        bool isDone = false;
        switch (one.step) {
            case FLStep::plain:
                break;
            case FLStep::pushConstant:
                isDone = steps.pushNumber(one, one.number);
                break;
            case FLStep::pushTruth:
                isDone = steps.pushTruth(one, one.small != 0);
                break;
            case FLStep::pushKnown:
                isDone = steps.pushKnown(one);
                break;
            case FLStep::jump:
                next = one.target;
                continue;
            case FLStep::jumpIfFalse:
                next = jumps(steps.popTruth()) ? following : one.target;
                continue;
            case FLStep::assign:
                isDone = steps.assign(one);
                break;
            case FLStep::add:
                isDone = steps.calculate(one, [](double a, double b) { return sumOfDecimals(a, b); });
                break;
            case FLStep::subtract:
                isDone = steps.calculate(one, [](double a, double b) { return sumOfDecimals(a, -b); });
                break;
            case FLStep::multiply:
                isDone = steps.calculate(one, [](double a, double b) { return a * b / 100.0; });
                break;
            case FLStep::divide:
                // Nothing is finite that was divided by zero; the plain instruction reports it.
                isDone = steps.calculate(one, [](double a, double b) { return 100.0 * a / b; });
                break;
            case FLStep::equal:
                following = steps.decide(one, [](int order) { return order == 0; });
                isDone = following;
                break;
            case FLStep::less:
                following = steps.decide(one, [](int order) { return order < 0; });
                isDone = following;
                break;
            case FLStep::greater:
                following = steps.decide(one, [](int order) { return order > 0; });
                isDone = following;
                break;
            case FLStep::nextPass:
                following = steps.startNextPass(one);
                isDone = following;
                break;
        }
        if (isDone) {
            next = following;
            continue;
        }
        steps.pause(one);
        if (one.step != FLStep::plain) {
            // Reading a field for the first time may be all that the step lacked.
            if (learnFields(one)) {
                forgetReplacedVariables();
                continue;
            }
            if (one.plain) {
                next = one.plain;
                continue;
            }
        }
        if (one.code == FLOpcode::End)
            return top_ >= frame_.base || raiseError(evaluationErrors::badCode, {});
        next = runPlain(one, program);
        if (next && stopped_ && frame_.nullTarget) {
            next = std::exchange(frame_.nullTarget, nullptr);
            stopped_ = false;
            popDownTo(frame_.base);
        }
        if (!next || stopped_) return next != nullptr;
        // Other formulas that ran meanwhile may have given variables new holders.
        forgetReplacedVariables();
        steps.resume();
    }
}

// Answers the next instruction; none after an error.
const FLInstruction* FLEvaluator::Run::runPlain(const FLInstruction& one, const FLCode::Program& program) {
    const FLInstruction* next = &one + 1;
    bool succeeded = true;
    switch (one.code) {
        case FLOpcode::PushFieldValue:
            succeeded = pushField(RecordPlace::current, one.operand);
            break;
        case FLOpcode::PushNumber:
        case FLOpcode::PushCurrency:
            succeeded = push(one.code == FLOpcode::PushNumber ? FLValue::number(one.number)
                                                              : FLValue::currency(one.number));
            break;
        case FLOpcode::PushBoolean:
            succeeded = push(FLValue::boolean(one.small != 0));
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
            succeeded = push(program.constants[one.operand]);
            break;
        case FLOpcode::PushVariable:
            succeeded = pushVariable(one.operand);
            break;
        case FLOpcode::StoreVariable: {
            // Most assignments are statements whose value nobody wants.
            const bool isStatement = next->code == FLOpcode::Pop;
            succeeded = storeVariable(one.operand, isStatement);
            if (isStatement) ++next;
            break;
        }
        case FLOpcode::Pop:
            pop();
            break;
        case FLOpcode::PopValues:
            pop(one.small);
            break;
        case FLOpcode::ConcatenateStrings:
        case FLOpcode::Concatenate:
            succeeded = concatenate(*next);
            break;
        case FLOpcode::LoopJumpIfFalse:
            if (!countPass()) {
                succeeded = raiseEndOfLoops();
            } else if (!(--top_)->truth()) {
                next = one.target;
            }
            break;
        case FLOpcode::ForTest:
            if (!countPass()) {
                succeeded = raiseEndOfLoops();
            } else if (isPast(top_[-3].engineNumber(), top_[-2].engineNumber(), top_[-1].engineNumber())) {
                next = one.target;
            }
            break;
        case FLOpcode::ForStep:
            succeeded = stepCounter(one.operand);
            break;
        case FLOpcode::SetLoopLimit:
            loopLimit_ = one.operand;
            passesUntilLook_ = 0;
            succeeded = push(FLValue::boolean(true));
            break;
        case FLOpcode::SetNullTarget:
            frame_.nullTarget = one.target;
            break;
        default:
            succeeded = operate(one);
            break;
    }
    return succeeded ? next : nullptr;
}

}  // namespace varnock
