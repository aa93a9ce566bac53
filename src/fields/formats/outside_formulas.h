// Copies the formulas of format options to and from a COM component outside the library, which has a
// collection of formulas.
#pragma once

#include <span>

#include "fields/formats/format_component_interfaces.h"
#include "fields/formats/format_options.h"
#include "platform/com/class_registry.h"

namespace varnock {

class RDFieldManager;

struct OutsideFormulaPlace {
    LONG index;
    ConditionId condition;
};

// Creates the formula at `place` in `manager` and sets it in `record`. Errors are reported to the host as
// errors of `component`.
HRESULT readOutsideFormula(IOutsideFormulas& formulas, const OutsideFormulaPlace& place,
                           RDFieldManager& manager, const IID& component, RDFormatOptionsBase& record);
HRESULT writeOutsideFormula(IOutsideFormulas& formulas, LONG index, const RDFormulaFieldDefinition& formula);
// Returns the formula for the option, or null if there is none with a text.
const RDFormulaFieldDefinition* findFormulaWithText(const RDFormatOptionsBase& record, ConditionId condition);

template <class Component>
HRESULT readOutsideFormulas(Component& component, std::span<const OutsideFormulaPlace> places,
                            RDFieldManager& manager, RDFormatOptionsBase& record) {
    CountedPtr<IOutsideFormulas> formulas;
    HRESULT result = component.get_ConditionFormulas(formulas.out());
    if (failed(result) || !formulas) return result;
    for (const OutsideFormulaPlace& place : places) {
        result = readOutsideFormula(*formulas, place, manager, Component::iid, record);
        if (failed(result)) return result;
    }
    return S_OK;
}

// Writes all formulas. If the component has no collection, the first formula creates one.
template <class Component>
HRESULT writeOutsideFormulas(Component& component, std::span<const OutsideFormulaPlace> places,
                             const RDFormatOptionsBase& record) {
    CountedPtr<IOutsideFormulas> formulas;
    for (const OutsideFormulaPlace& place : places) {
        const RDFormulaFieldDefinition* formula = findFormulaWithText(record, place.condition);
        if (!formula) continue;
        HRESULT result = formulas ? S_OK : component.get_ConditionFormulas(formulas.out());
        if (succeeded(result) && !formulas) {
            result = createInstance(describeOutsideFormulas.id, formulas);
            if (succeeded(result)) result = component.put_ConditionFormulas(formulas.get());
        }
        if (succeeded(result)) result = writeOutsideFormula(*formulas, place.index, *formula);
        if (failed(result)) return result;
    }
    return S_OK;
}

}  // namespace varnock
