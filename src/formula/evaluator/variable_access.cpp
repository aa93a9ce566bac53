// Access of running formulas to variables.
#include <algorithm>

#include "formula/errors/evaluation_errors.h"
#include "formula/evaluator/run.h"

namespace varnock {

void FLEvaluator::Run::resetLocalVariables(const RDFormulaFieldDefinitionBase& formula) {
    if (!variables_) return;
    for (const FLFormulaVariable* variable : formula.variables()) {
        if (variable->scope() != FLScope::local) continue;
        if (FLFormulaVariableValue* holder = variables_->findValue(*variable)) holder->value = FLValue();
    }
}

FLFormulaVariable& FLEvaluator::Run::variableAt(DWORD reference) const {
    return static_cast<FLFormulaVariable&>(*frame_.code->references[reference]);
}

FLFormulaVariableValue* FLEvaluator::Run::findHolder(DWORD reference, bool forWriting) {
    if (!variables_) {
        raiseError(errors::memoryFull);
        return nullptr;
    }
    FLFormulaVariable& variable = variableAt(reference);
    FLFormulaVariableValue& holder =
        forWriting ? variables_->getOwnValue(variable) : variables_->getValue(variable);
    // After a change of the variable set, clears all pointers, including those of the functions that called
    // this one: any of them may point to a replaced value object.
    if (slotsVersion_ != variables_->version()) std::ranges::fill(slots_, nullptr);
    slotsVersion_ = variables_->version();
    // Doesn't keep pointers to shared variables: they are in another report's set, which can change without
    // changing this set's version.
    if (variable.scope() != FLScope::shared) frame_.slots[reference] = &holder;
    return &holder;
}

// Prepares a text for appending: if the variable has the same text, clears the variable, so that the text can
// grow without a copy. The next instruction assigns the longer text to it.
void FLEvaluator::Run::makeRoomToGrow(DWORD reference, const CString& text) {
    FLFormulaVariableValue* holder = holderOf(reference, true);
    if (!holder || holder->value.kind() != FLValueKind::string) return;
    if (holder->value.text().c_str() == text.c_str()) holder->value = FLValue();
}

bool FLEvaluator::Run::storeElement(DWORD reference) {
    FLFormulaVariableValue* holder = holderOf(reference, true);
    if (!holder) return false;
    const FLType::Code type = variableAt(reference).type();
    if (holder->value.isNone()) holder->value = initialValue(type);
    if (holder->value.kind() != FLValueKind::array) return raiseError(evaluationErrors::badCode);
    LONG position = 0;
    const auto count = static_cast<LONG>(holder->value.asArray().elements.size());
    if (!checked(subscriptIndex(top_[-2], count, count, evaluationErrors::arraySubscript, position)))
        return false;
    useVariableKinds(top_[-1], FLType::elementOf(type));
    settle(top_[-1]);
    holder->value.ownArray().elements[static_cast<std::size_t>(position - 1)] = top_[-1];
    top_[-2] = std::move(top_[-1]);
    --top_;
    return true;
}

bool FLEvaluator::Run::redimension(DWORD reference, bool keep) {
    FLFormulaVariableValue* holder = holderOf(reference, true);
    if (!holder) return false;
    const bool hasOld = keep && holder->value.kind() == FLValueKind::array;
    FLValue array;
    if (!checked(
            resizedArray(variableAt(reference).type(), top_[-1], hasOld ? &holder->value : nullptr, array))) {
        return false;
    }
    holder->value = array;
    pop();
    return push(std::move(array));
}

}  // namespace varnock
