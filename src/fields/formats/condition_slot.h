// The formula that sets one format option separately for each record.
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
    // Whether the formula has compiled code. Otherwise it is ignored.
    bool isActive() const noexcept;

    // Run the formula and replace the option's value with its result. The formula sees the old value as its
    // default, which stays if the formula returns nothing. For LONG and COLORREF, numbers out of bounds or
    // with a fraction fail with "Bad formula result" (28931).
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, bool& flag) const;
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, LONG& number,
                         LONG minimum, LONG maximum) const;
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, COLORREF& colour) const;
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, double& number) const;
    ErrorNumber evaluate(DSRecordCursor* records, const EvaluationContext& context, CString& text) const;

private:
    FieldReference formula_;
};

// Creates a formula with this text, puts it into the slot and compiles it.
ErrorNumber createConditionFormulaFromText(RDFieldManager& manager, const CString& text, ConditionId id,
                                           RDFieldDefinition* formattedField, ConditionSlot& slot);

// Whether both formulas have the same text and syntax, or both are null.
bool isSameConditionFormula(const RDFormulaFieldDefinition* a, const RDFormulaFieldDefinition* b);

}  // namespace varnock
