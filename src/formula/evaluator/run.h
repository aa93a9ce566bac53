// One evaluation of a formula: its stack, its position in the code, and the variables that it has looked up.
#pragma once

#include "formula/code/code.h"
#include "formula/environment/record_source.h"
#include "formula/errors/evaluation_errors.h"
#include "formula/errors/formula_error.h"
#include "formula/evaluator/arithmetic.h"
#include "formula/evaluator/collections.h"
#include "formula/evaluator/comparison.h"
#include "formula/evaluator/evaluator.h"
#include "formula/variables/variable_set.h"

namespace varnock {

class FLEvaluator::Run {
public:
    explicit Run(FLEvaluator& evaluator)
        : evaluator_(evaluator), stack_(new FLValue[stackSize]), limit_(stack_.get() + stackSize) {}

    void begin(RDFormulaFieldDefinitionBase* formula, bool caseSensitive, const EvaluationContext& context);
    // Runs the code, which leaves its values between `bottom` and `top`. False after an error.
    bool execute(const FLCode& code);
    void clearStack() noexcept;

    FLValue* bottom() const noexcept { return stack_.get(); }
    FLValue* top() const noexcept { return top_; }  // after the last value
    bool isStopped() const noexcept { return stopped_; }
    void stop() noexcept { stopped_ = true; }
    ErrorNumber lastError() const noexcept { return lastError_; }
    RDFormulaFieldDefinitionBase* formula() const noexcept { return formula_; }
    bool isCaseSensitive() const noexcept { return caseSensitive_; }
    const EvaluationContext& context() const noexcept { return context_; }

    bool raiseError(ErrorNumber error);
    bool raiseError(ErrorNumber error, const CString& detail);
    bool raiseErrorAt(ErrorNumber error, const CString& detail, FLValue::Source source);

private:
    // The state of one running block of code: a formula, or a custom function that it calls.
    struct Frame {
        const FLCode* code;
        std::size_t firstSlot;
        FLValue* base;
        // Pointers to the values of the variables in `code->references`, at the same indexes. Null until a
        // variable is looked up. Valid while the variable set has the version `slotsVersion_`.
        FLFormulaVariableValue** slots;
        const FLInstruction* nullTarget = nullptr;
    };

    bool runInstructions(const FLCode& code);
    // Runs an instruction. `next` is the following instruction, and a jump changes it. False after an error,
    // or if the formula turns out to have no value.
    bool step(const FLInstruction& one, const FLInstruction*& next, const FLCode& code);
    // Counts a pass of a loop. False if the run has used up all its passes, or if its job is cancelled.
    bool countPass() noexcept {
        if (loopPasses_ >= passesUntilLook_ && !mayLoopOn()) return false;
        ++loopPasses_;
        return true;
    }
    bool mayLoopOn() noexcept;
    bool raiseEndOfLoops();

    // Functions that change the stack of values.
    template <class Value>
    bool push(Value&& value) {
        if (top_ == limit_) return raiseError(evaluationErrors::tooComplex);
        *top_ = std::forward<Value>(value);
        settle(*top_++);
        return true;
    }
    void pop(std::size_t count = 1) noexcept {
        // Clears only values that own memory. Other values may remain above the top.
        for (; count > 0; --count) {
            --top_;
            if (top_->kind() >= FLValueKind::string) *top_ = FLValue();
        }
    }
    // Pops all values from `place` up.
    void popDownTo(const FLValue* place) noexcept {
        if (top_ > place) pop(static_cast<std::size_t>(top_ - place));
    }
    void settle(FLValue& value) noexcept { value.setSource(source_); }
    bool checked(ErrorNumber error) { return !error || raiseError(error); }
    // Like `checked`, but for errors from outside this formula, such as from another formula that it uses.
    // The formula's error then names the outside error as its cause.
    bool checkedOutside(ErrorNumber error) { return !error || raiseOutsideError(error); }
    bool raiseOutsideError(ErrorNumber error);

    // Numbers, comparisons and conversions. The most frequent operations in loops are inlined into `step`,
    // because calls would make loops a quarter slower.
    [[gnu::always_inline]] bool compute(FLArithmetic operation, FLValueKind kind) {
        FLValue& left = top_[-2];
        if (!left.isNumeric() || !top_[-1].isNumeric()) return raiseError(evaluationErrors::badCode);
        double result = 0;
        if (!checked(computeBinary(operation, left.engineNumber(), top_[-1].engineNumber(), result)))
            return false;
        --top_;
        left.setNumeric(kind, result);
        settle(left);
        return true;
    }
    bool compare(FLComparison code);
    bool convert(FLOpcode code);
    bool computeWithDates(FLOpcode code);
    bool concatenate(const FLInstruction& next);
    bool subscript(FLOpcode code);
    bool makeRangeOnTop(BYTE flags);
    bool makeArrayOnTop(FLType::Code type, std::size_t count);

    // Variables (variable_access.cpp).
    void resetLocalVariables(const RDFormulaFieldDefinitionBase& formula);
    FLFormulaVariable& variableAt(DWORD reference) const;
    // Returns the variable's value object, or null after an error.
    FLFormulaVariableValue* holderOf(DWORD reference, bool forWriting) {
        FLFormulaVariableValue* known = frame_.slots[reference];
        // Looks the variable up again if the set has changed, because other formulas that ran meanwhile may
        // have replaced value objects.
        const bool isValid =
            known && slotsVersion_ == variables_->version() && !(forWriting && known->isShared());
        return isValid ? known : findHolder(reference, forWriting);
    }
    FLFormulaVariableValue* findHolder(DWORD reference, bool forWriting);
    [[gnu::always_inline]] bool pushVariable(DWORD reference) {
        const FLFormulaVariableValue* holder = holderOf(reference, false);
        if (!holder) return false;
        return holder->value.isNone() ? push(initialValue(variableAt(reference).type()))
                                      : push(holder->value);
    }
    [[gnu::always_inline]] bool storeVariable(DWORD reference, bool isLastUse = false) {
        FLFormulaVariableValue* holder = holderOf(reference, true);
        if (!holder) return false;
        FLValue& value = top_[-1];
        if (value.kind() != FLValueKind::number) useVariableKinds(value, variableAt(reference).type());
        settle(value);
        if (isLastUse) {
            holder->value = std::move(value);
            --top_;
        } else {
            holder->value = value;
        }
        return true;
    }
    void makeRoomToGrow(DWORD reference, const CString& text);
    bool storeElement(DWORD reference);
    [[gnu::always_inline]] bool stepCounter(DWORD reference) {
        FLFormulaVariableValue* holder = holderOf(reference, true);
        if (!holder) return false;
        // Continues from the variable's value, which the loop's body may have changed.
        const double counter = holder->value.isNumeric() ? holder->value.engineNumber() : 0;
        top_[-3].setNumeric(FLValueKind::number, counter + top_[-1].engineNumber());
        holder->value = top_[-3];
        return true;
    }
    bool redimension(DWORD reference, bool keep);

    // Fields and alerts (field_access.cpp).
    ErrorNumber readField(RecordPlace place, const RDFieldDefinition& field, FLValue& value);
    ErrorNumber readValueList(RecordPlace place, const RDFieldDefinition& field, FLValue& value);
    bool pushField(RecordPlace place, DWORD reference);
    bool testNull(RecordPlace place, DWORD reference);
    bool askAlert(FLOpcode code, DWORD reference);

    // Functions (function_calls.cpp).
    bool callFunction(const FLInstruction& one);
    bool callCustomFunction(RDFormulaFieldDefinitionBase& function, std::size_t count);
    bool enterFunction(const FLInstruction& one);

    // Error reports (error_report.cpp).
    std::vector<FLErrorValueItem> collectValues();

    FLEvaluator& evaluator_;
    std::unique_ptr<FLValue[]> stack_;
    FLValue* const limit_;
    FLValue* top_ = stack_.get();
    Frame frame_{};
    RDFormulaFieldDefinitionBase* formula_ = nullptr;
    EvaluationContext context_;
    FLValue::Source source_;
    ErrorNumber lastError_;
    FLFormulaVariableSet* variables_ = nullptr;
    std::vector<FLFormulaVariableValue*> slots_;
    std::size_t usedSlots_ = 0;  // how many elements of `slots_` the running formula and functions use
    DWORD slotsVersion_ = 0;
    DWORD loopPasses_ = 0;
    DWORD loopLimit_ = defaultLoopLimit;
    DWORD passesUntilLook_ = 0;
    DWORD functionCalls_ = 0;
    std::size_t givenArguments_ = 0;
    int functionDepth_ = 0;
    bool caseSensitive_ = true;
    bool stopped_ = false;
};

}  // namespace varnock
