// The formulas that set format options, by the type numbers and property names that hosts use.
#pragma once

#include "fields/formats/format_options.h"
#include "fields/value_types.h"
#include "platform/base/results.h"

namespace varnock {

class RDFieldManager;

struct ConditionFormulaType {
    LONG type;  // as in the type library
    const char16_t* propertyName;
    ConditionId condition;
    bool getsNewFormula = false;  // whether each new text creates a new formula object
};

// Returns null for types without a formula.
const ConditionFormulaType* findConditionFormulaType(LONG type) noexcept;
// Finds the type for a property name, ignoring case. Returns E_INVALIDARG if the name is unknown.
HRESULT getConditionFormulaTypeByName(TextView propertyName, LONG& type);

// Sets the formula's text. If there is no formula, or `getsNewFormula` is set, creates one in the manager.
ErrorNumber updateConditionFormula(const ConditionFormulaType& type, const CString& text,
                                   QVFormulaSyntax syntax, RDFieldManager& manager,
                                   RDFormulaFieldDefinition*& formula);

// Set and return the formula for an option of `record`, which may be a field format, font, border or report
// object. If the record doesn't have the option, do nothing or return null. Errors are reported to the host
// as errors of `interfaceId`.
HRESULT setConditionFormulaByType(RDFormatOptionsBase& record, LONG type, const CString& text,
                                  QVFormulaSyntax syntax, RDFieldManager& manager, const IID& interfaceId);
RDFormulaFieldDefinition* getConditionFormulaByType(const RDFormatOptionsBase& record, LONG type);

}  // namespace varnock
