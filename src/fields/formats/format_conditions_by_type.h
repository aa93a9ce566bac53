// The formulas that decide options, by the numbers and the names under which hosts know them.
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
    bool getsNewFormula = false;  // with each text; others keep their formula
};

// None for types that have no formula.
const ConditionFormulaType* findConditionFormulaType(LONG type) noexcept;
// Names are told apart without regard to case; E_INVALIDARG for an unknown one.
HRESULT getConditionFormulaTypeByName(TextView propertyName, LONG& type);

// Gives the formula the text. Where there is none, or where `getsNewFormula`, the manager makes one.
ErrorNumber updateConditionFormula(const ConditionFormulaType& type, const CString& text,
                                   QVFormulaSyntax syntax, RDFieldManager& manager,
                                   RDFormulaFieldDefinition*& formula);

// For the record of options that the type belongs to: field formats, fonts, borders, report objects. Others
// ignore it, and have no formula for it. Errors reach the host as those of `interfaceId`.
HRESULT setConditionFormulaByType(RDFormatOptionsBase& record, LONG type, const CString& text,
                                  QVFormulaSyntax syntax, RDFieldManager& manager, const IID& interfaceId);
RDFormulaFieldDefinition* getConditionFormulaByType(const RDFormatOptionsBase& record, LONG type);

}  // namespace varnock
