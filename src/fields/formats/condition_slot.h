// The formula that decides one option of a format record by record.
#pragma once

#include "fields/definitions/field_reference.h"
#include "fields/formats/condition_ids.h"

namespace varnock {

class DSRecordCursor;
class RDFieldManager;
class RDFormulaFieldDefinition;
struct EvaluationContext;

class ConditionSlot {
public:
    RDFormulaFieldDefinition* formula() const noexcept;
    void setFormula(RDFormulaFieldDefinition* formula);
    // A formula counts only while it holds compiled code.
    bool isActive() const noexcept;

    // Each takes the option's own value, which the formula sees as its default, and leaves there what the
    // formula says; a formula without a result changes nothing. Numbers out of bounds or with a fraction are
    // error 28931.
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, bool& flag) const;
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, LONG& number,
                         LONG minimum, LONG maximum) const;
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, COLORREF& colour) const;
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, double& number) const;
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, CString& text) const;

private:
    FieldReference formula_;
};

// Puts a new formula with this text into the slot, in use and compiled.
ErrorNumber createConditionFormulaFromText(RDFieldManager& manager, const CString& text, ConditionId id,
                                           RDFieldDefinition* formattedField, ConditionSlot& slot);

// The same text in the same syntax, or no formula at all.
bool isSameConditionFormula(const RDFormulaFieldDefinition* a, const RDFormulaFieldDefinition* b);

}  // namespace varnock
