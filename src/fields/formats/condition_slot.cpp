#include "fields/formats/condition_slot.h"

#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "fields/values/data_value.h"

namespace varnock {

namespace {

// Returns `context` with the option's own value, which the formula sees as its default.
EvaluationContext withDefault(const EvaluationContext& context, DataValueView& value) {
    EvaluationContext result = context;
    result.valueSource = &value;
    return result;
}

constexpr double engineScale = 100;

}  // namespace

RDFormulaFieldDefinition* ConditionSlot::formula() const noexcept {
    return static_cast<RDFormulaFieldDefinition*>(formula_.get());
}

void ConditionSlot::setFormula(RDFormulaFieldDefinition* formula) {
    formula_.set(formula);
}

bool ConditionSlot::isActive() const noexcept {
    return formula_ && formula()->code();
}

ErrorNumber ConditionSlot::evaluate(DSRecordCursor* records, const EvaluationContext& context,
                                    bool& flag) const {
    const WORD stored = flag;
    DataValueView value(ValueType::boolean, &stored);
    std::int16_t result = 0;
    if (ErrorNumber error = formula()->evaluateToInt16(records, withDefault(context, value), result)) {
        return error;
    }
    flag = result != 0;
    return errors::none;
}

ErrorNumber ConditionSlot::evaluate(DSRecordCursor* records, const EvaluationContext& context, LONG& number,
                                    LONG minimum, LONG maximum) const {
    const double stored = number * engineScale;
    DataValueView value(ValueType::number, &stored);
    return formula()->evaluateToLongEx(records, withDefault(context, value), maximum - minimum + 1, minimum,
                                       number);
}

ErrorNumber ConditionSlot::evaluate(DSRecordCursor* records, const EvaluationContext& context,
                                    COLORREF& colour) const {
    const double stored = colour * engineScale;
    DataValueView value(ValueType::number, &stored);
    return formula()->evaluateToColour(records, withDefault(context, value), colour);
}

ErrorNumber ConditionSlot::evaluate(DSRecordCursor* records, const EvaluationContext& context,
                                    double& number) const {
    const double stored = number * engineScale;
    DataValueView value(ValueType::number, &stored);
    double result = 0;
    if (ErrorNumber error = formula()->evaluateToDouble(records, withDefault(context, value), result)) {
        return error;
    }
    number = result / engineScale;
    return errors::none;
}

ErrorNumber ConditionSlot::evaluate(DSRecordCursor* records, const EvaluationContext& context,
                                    CString& text) const {
    const CString stored = text;
    DataValueView value(ValueType::string, stored.c_str());
    return formula()->evaluateToString(records, withDefault(context, value), text);
}

ErrorNumber createConditionFormulaFromText(RDFieldManager& manager, const CString& text, ConditionId id,
                                           RDFieldDefinition* formattedField, ConditionSlot& slot) {
    RDFormulaFieldDefinition* formula = nullptr;
    if (ErrorNumber error =
            manager.createConditionFormula(id, text, QVFormulaSyntax::varnock, formula, formattedField)) {
        return error;
    }
    slot.setFormula(formula);
    return errors::none;
}

bool isSameConditionFormula(const RDFormulaFieldDefinition* a, const RDFormulaFieldDefinition* b) {
    if (!a || !b) return a == b;
    return a->text() == b->text() && a->syntax() == b->syntax();
}

}  // namespace varnock
