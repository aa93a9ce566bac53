#include "formula/evaluator/run.h"

#include <cmath>

#include "formula/environment/formula_interface.h"
#include "formula/errors/evaluation_errors.h"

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
    slotsVersion_ = variables_ ? variables_->version() : 0;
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
    frame_ = {&code, slots_.size(), top_, nullptr};
    slots_.resize(slots_.size() + code.references().size(), nullptr);
    frame_.slots = slots_.data() + frame_.firstSlot;
    const bool succeeded = runInstructions(program);
    if (!succeeded || stopped_) pop(static_cast<std::size_t>(top_ - frame_.base));
    slots_.resize(frame_.firstSlot);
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

// The short road of what formulas do most. It works on copies of the members that the compiler can keep in
// registers; everything else goes through `runOther`.
class FLEvaluator::Run::ShortRoad {
public:
    explicit ShortRoad(Run& run) : run_(run) { resume(); }

    // Between these two, the run is as everybody else knows it.
    void pause(const FLInstruction& one) noexcept {
        run_.top_ = top_;
        run_.source_ = {one.start, one.end};
    }
    void resume() noexcept {
        top_ = run_.top_;
        slots_ = run_.frame_.slots;
    }

    bool pushNumber(const FLInstruction& one, FLValueKind kind, double number) noexcept {
        if (top_ == run_.limit_) return false;
        top_->setNumeric(kind, number);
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
    bool pushVariable(const FLInstruction& one) noexcept {
        const FLFormulaVariableValue* holder = slots_[one.operand];
        return holder && holder->value.isNumeric() &&
               pushNumber(one, holder->value.kind(), holder->value.engineNumber());
    }
    bool popTruth() noexcept { return (--top_)->truth(); }

    bool assign(const FLInstruction& one) noexcept {
        double number = 0;
        FLValue* top = top_;
        return takeNumber(one, one.right, one.rightVariable, top, number) && storeNumber(one, number);
    }

    template <typename Operation>
    bool calculate(const FLInstruction& one, Operation operation) noexcept {
        double left = 0;
        double right = 0;
        FLValue* top = top_;
        if (!takeNumbers(one, top, left, right)) return false;
        const double result = operation(left, right);
        if (!std::isfinite(result)) return false;
        if (one.result == FLInstruction::Result::variable) {
            if (!storeNumber(one, result)) return false;
            top_ = top;
            return true;
        }
        if (top == run_.limit_) return false;
        top_ = top;
        return pushNumber(one, one.kind, result);
    }

    // Answers where the program goes on.
    template <typename Relation>
    const FLInstruction* decide(const FLInstruction& one, Relation relation) noexcept {
        double left = 0;
        double right = 0;
        FLValue* top = top_;
        if (!takeNumbers(one, top, left, right)) return one.plain;
        const bool holds = relation(compareNumbers(left, right));
        if (one.result == FLInstruction::Result::branch) {
            if (one.countsPass && !run_.countPass()) return one.plain;
            top_ = top;
            if (holds) return one.target;
            return one.otherwise;
        }
        if (top == run_.limit_) return one.plain;
        top_ = top;
        pushTruth(one, holds);
        return &one + 1;
    }

    // The step of a For loop and its test; below the top are the counter, the last value and the step.
    const FLInstruction* step(const FLInstruction& one) noexcept {
        FLValue* variable = ownNumber(one);
        if (!variable || !run_.countPass()) return one.plain;
        const double step = top_[-1].engineNumber();
        const double last = top_[-2].engineNumber();
        const double counter = variable->engineNumber() + step;
        variable->setNumeric(FLValueKind::number, counter);
        top_[-3].setNumeric(FLValueKind::number, counter);
        if (step >= 0 ? counter > last : counter < last) return one.otherwise;
        return one.target;
    }

private:
    using Operand = FLInstruction::Operand;

    bool takeNumber(const FLInstruction& one, Operand operand, DWORD variable, FLValue*& top,
                    double& number) const noexcept {
        if (operand == Operand::constant) {
            number = one.number;
            return true;
        }
        const FLValue* value = nullptr;
        if (operand == Operand::variable) {
            const FLFormulaVariableValue* holder = slots_[variable];
            if (!holder) return false;
            value = &holder->value;
        } else {
            value = --top;
        }
        number = value->engineNumber();
        return value->isNumeric();
    }
    bool takeNumbers(const FLInstruction& one, FLValue*& top, double& left, double& right) const noexcept {
        return takeNumber(one, one.right, one.rightVariable, top, right) &&
               takeNumber(one, one.left, one.leftVariable, top, left);
    }

    // The value of the variable that gets the result, if it holds such a value already and no other set
    // shares it.
    FLValue* ownNumber(const FLInstruction& one) const noexcept {
        FLFormulaVariableValue* holder = slots_[one.operand];
        return holder && holder->value.kind() == one.kind && !holder->isShared() ? &holder->value : nullptr;
    }
    bool storeNumber(const FLInstruction& one, double number) const noexcept {
        FLValue* variable = ownNumber(one);
        if (variable) variable->setNumeric(one.kind, number);
        return variable != nullptr;
    }

    Run& run_;
    FLValue* top_;
    FLFormulaVariableValue* const* slots_;
};

bool FLEvaluator::Run::runInstructions(const FLCode::Program& program) {
    ShortRoad road(*this);
    const FLInstruction* next = program.instructions.data();
    for (;;) {
        const FLInstruction& one = *next;
        switch (one.code) {
            case FLOpcode::AssignQuickly:
                if (!road.assign(one)) break;
                ++next;
                continue;
            case FLOpcode::AddQuickly:
                if (!road.calculate(one, [](double a, double b) { return a + b; })) break;
                ++next;
                continue;
            case FLOpcode::SubtractQuickly:
                if (!road.calculate(one, [](double a, double b) { return a - b; })) break;
                ++next;
                continue;
            case FLOpcode::MultiplyQuickly:
                if (!road.calculate(one, [](double a, double b) { return a * b / 100.0; })) break;
                ++next;
                continue;
            case FLOpcode::DivideQuickly:
                // Nothing is finite that was divided by zero; the plain instruction reports it.
                if (!road.calculate(one, [](double a, double b) { return 100.0 * a / b; })) break;
                ++next;
                continue;
            case FLOpcode::EqualQuickly:
                next = road.decide(one, [](int order) { return order == 0; });
                continue;
            case FLOpcode::LessQuickly:
                next = road.decide(one, [](int order) { return order < 0; });
                continue;
            case FLOpcode::GreaterQuickly:
                next = road.decide(one, [](int order) { return order > 0; });
                continue;
            case FLOpcode::StepQuickly:
                next = road.step(one);
                continue;
            case FLOpcode::Jump:
            case FLOpcode::LoopJump:
                next = one.target;
                continue;
            case FLOpcode::JumpIfFalse:
                if (road.popTruth()) {
                    ++next;
                } else {
                    next = one.target;
                }
                continue;
            case FLOpcode::PushNumber:
                if (!road.pushNumber(one, FLValueKind::number, one.number)) break;
                ++next;
                continue;
            case FLOpcode::PushBoolean:
                if (!road.pushTruth(one, one.small != 0)) break;
                ++next;
                continue;
            case FLOpcode::PushVariable:
                if (!road.pushVariable(one)) break;
                ++next;
                continue;
            default:
                break;
        }
        if (one.plain) {
            next = one.plain;
            continue;
        }
        road.pause(one);
        if (one.code == FLOpcode::End) return top_ >= frame_.base || raiseError(evaluationErrors::badCode, {});
        next = runPlain(one, program);
        if (!next || stopped_) return next != nullptr;
        // What ran outside may have given variables other holders.
        forgetReplacedVariables();
        road.resume();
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
                succeeded = raiseError(evaluationErrors::tooManyLoopPasses, {});
            } else if (!(--top_)->truth()) {
                next = one.target;
            }
            break;
        case FLOpcode::ForTest: {
            if (!countPass()) {
                succeeded = raiseError(evaluationErrors::tooManyLoopPasses, {});
                break;
            }
            const double counter = top_[-3].engineNumber();
            const double last = top_[-2].engineNumber();
            if (top_[-1].engineNumber() >= 0 ? counter > last : counter < last) next = one.target;
            break;
        }
        case FLOpcode::ForStep:
            succeeded = stepCounter(one.operand);
            break;
        case FLOpcode::SetLoopLimit:
            loopLimit_ = one.operand;
            succeeded = push(FLValue::boolean(true));
            break;
        default:
            succeeded = operate(one);
            break;
    }
    return succeeded ? next : nullptr;
}

}  // namespace varnock
