// Creates the formulas that set format options.
#pragma once

#include <gtest/gtest.h>

#include "fields/definitions/formula_field.h"
#include "fields/formats/condition_ids.h"
#include "fields/manager/field_manager.h"

namespace varnock {

inline RDFormulaFieldDefinition* addCondition(RDFieldManager& fields, ConditionId id, const CString& text) {
    RDFormulaFieldDefinition* formula = nullptr;
    EXPECT_EQ(fields.createFormulaField({}, formula, FormulaKind::condition,
                                        describeCondition(id).attributeCode, static_cast<LONG>(id)),
              errors::none);
    formula->setFormulaText(text, QVFormulaSyntax::varnock);
    return formula;
}

}  // namespace varnock
