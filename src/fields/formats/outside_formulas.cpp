#include "fields/formats/outside_formulas.h"

#include "fields/definitions/formula_field.h"
#include "fields/manager/field_manager.h"
#include "foundation/automation/com_errors.h"

namespace varnock {

namespace {

// The component's numbers for the syntaxes, which begin with 1.
constexpr LONG basicSyntax = 2;
constexpr LONG ownSyntax = 1;

}  // namespace

HRESULT readOutsideFormula(IOutsideFormulas& formulas, const OutsideFormulaPlace& place,
                           RDFieldManager& manager, const IID& component, RDFormatOptionsBase& record) {
    CountedPtr<IOutsideFormula> from;
    if (const HRESULT result = formulas.get_Formula(place.index, from.out()); failed(result) || !from)
        return result;
    Bstr text;
    if (const HRESULT result = from->get_Text(text.out()); failed(result) || text.view().empty())
        return result;
    LONG syntax = ownSyntax;
    if (const HRESULT result = from->get_Syntax(&syntax); failed(result)) return result;
    RDFormulaFieldDefinition* formula = nullptr;
    if (ErrorNumber error = manager.createConditionFormula(
            place.condition, text.string(),
            syntax == basicSyntax ? QVFormulaSyntax::basic : QVFormulaSyntax::varnock, formula)) {
        return setComErrorFromEngineError(component, error);
    }
    record.setConditionFormula(formula, place.condition);
    return S_OK;
}

HRESULT writeOutsideFormula(IOutsideFormulas& formulas, LONG index, const RDFormulaFieldDefinition& formula) {
    CountedPtr<IOutsideFormula> outside;
    if (const HRESULT result = createInstance(describeOutsideFormula.id, outside); failed(result))
        return result;
    if (const HRESULT result = outside->put_Text(Bstr(formula.text()).get()); failed(result)) return result;
    const LONG syntax = formula.syntax() == QVFormulaSyntax::basic ? basicSyntax : ownSyntax;
    if (const HRESULT result = outside->put_Syntax(syntax); failed(result)) return result;
    return formulas.put_Formula(index, outside.get());
}

const RDFormulaFieldDefinition* findFormulaWithText(const RDFormatOptionsBase& record,
                                                    ConditionId condition) {
    const RDFormulaFieldDefinition* formula = record.getConditionFormula(condition);
    return formula && !formula->text().empty() ? formula : nullptr;
}

}  // namespace varnock
