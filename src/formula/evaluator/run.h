// One evaluation: its stack, its place in the code, and what it found of variables so far.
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
    // Runs the block; its values stand between `bottom` and `top` afterwards. False after an error.
    bool execute(const FLCode& code);
    void clearStack() noexcept;

    FLValue* bottom() const noexcept { return stack_.get(); }
    FLValue* top() const noexcept { return top_; }  // behind the last value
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
    // What is looked up once for each block that runs.
    struct Frame {
        const FLCode* code;
        std::size_t firstSlot;
        FLValue* base;
        // Of the variables among the code's references, as far as they are known. Good while the set has the
        // version `slotsVersion_`.
        FLFormulaVariableValue** slots;
        const FLInstruction* nullTarget = nullptr;
    };

    bool runInstructions(const FLCode& code);
    // Runs an instruction; `next` is the one behind it, unless it jumps. False after an error, and where the
    // formula turns out to have no value.
    bool step(const FLInstruction& one, const FLInstruction*& next, const FLCode& code);
    // False when the loops of a run have used up their passes, or its job is cancelled.
    bool countPass() noexcept {
        if (loopPasses_ >= passesUntilLook_ && !mayLoopOn()) return false;
        ++loopPasses_;
        return true;
    }
    bool mayLoopOn() noexcept;
    bool raiseEndOfLoops();

    // The stack.
    template <class Value>
    bool push(Value&& value) {
        if (top_ == limit_) return raiseError(evaluationErrors::tooComplex);
        *top_ = std::forward<Value>(value);
        settle(*top_++);
        return true;
    }
    void pop(std::size_t count = 1) noexcept {
        // Values that own memory give it back; the others may stay behind the top.
        for (; count > 0; --count) {
            --top_;
            if (top_->kind() >= FLValueKind::string) *top_ = FLValue();
        }
    }
    // Pops whatever lies above the place.
    void popDownTo(const FLValue* place) noexcept {
        if (top_ > place) pop(static_cast<std::size_t>(top_ - place));
    }
    void settle(FLValue& value) noexcept { value.setSource(source_); }
    bool checked(ErrorNumber error) { return !error || raiseError(error); }
    // Like `checked`, for errors that have a record already, such as those of another formula: that record
    // becomes the cause.
    bool checkedOutside(ErrorNumber error) { return !error || raiseOutsideError(error); }
    bool raiseOutsideError(ErrorNumber error);

    // Numbers, comparisons and conversions. What loops do most is part of `step`: as calls, they would take a
    // quarter longer.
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
    // None after an error.
    FLFormulaVariableValue* holderOf(DWORD reference, bool forWriting) {
        FLFormulaVariableValue* known = frame_.slots[reference];
        // Other formulas that ran meanwhile may have given variables new holders.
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
        // The body may have changed the variable; the loop goes on from there.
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
    std::size_t usedSlots_ = 0;  // by the running blocks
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
