/*
 * Writes colours as formula text and creates the formulas for highlighting conditions, handing
 * each to a condition slot.
 */
#include "fields/formats/highlighting_formulas.h"

#include "fields/manager/field_manager.h"
#include "foundation/text/number_text.h"

namespace varnock {

CString colourToFormulaText(COLORREF colour, bool& isDefault) {
    // The default flag wins if both flags are set. A plain colour such as 0x0000FF becomes the
    // decimal text 255.
    isDefault = (colour & defaultColourFlag) != 0;
    if (isDefault) return u"DefaultAttribute";
    if (colour & noColourFlag) return u"NoColor";
    CString text;
    formatULong(text, colour);
    return text;
}

ErrorNumber createConditionFormulaFromText(RDFieldManager& manager, const CString& text, ConditionId id,
                                           RDFieldDefinition* formattedField, ConditionSlot& slot) {
    RDFormulaFieldDefinition* formula = nullptr;
    if (ErrorNumber error = manager.createFormulaField(u"???", formula, FormulaKind::condition,
                                                       describeCondition(id).attributeCode,
                                                       static_cast<LONG>(id), formattedField)) {
        return error;
    }
    formula->setFormulaText(text, QVFormulaSyntax::varnock);
    // Reached only if the formula could be created, so a failure leaves the slot as it was.
    slot.setFormula(formula);
    return errors::none;
}

}  // namespace varnock
