// The format of a report object, exchanged with an outside component.
#include "fields/formats/component_properties.h"
#include "fields/formats/format_component_interfaces.h"
#include "fields/formats/object_format.h"
#include "fields/manager/field_manager.h"
#include "foundation/automation/com_errors.h"
#include "platform/com/class_registry.h"

namespace varnock {

namespace {

using Component = IOutsideObjectFormat;

constexpr LONG centred = static_cast<LONG>(QVAlignment::centred);

bool isKnownAlignment(LONG alignment) {
    return alignment >= 0 && alignment <= static_cast<LONG>(QVAlignment::justified);
}

// Everything but the alignment.
HRESULT moveOptions(Component& component, ExchangeDirection direction, RDReportObjectFormatInstance& format) {
    ComponentProperties<Component> properties(component, direction, ExchangeFailure::endsExchange);
    bool suppress = !format.visible;
    CString hyperlink = format.hyperlinkText;
    constexpr WORD degrees[] = {0, 90, 270};
    LONG rotation = format.rotation == degrees[1] ? 1 : format.rotation == degrees[2] ? 2 : 0;
    properties.move(&Component::get_SecondText, &Component::put_SecondText, format.secondText);
    properties.move(&Component::get_CanGrow, &Component::put_CanGrow, format.canGrow);
    properties.move(&Component::get_KeepTogether, &Component::put_KeepTogether, format.keepTogether);
    properties.move(&Component::get_Suppress, &Component::put_Suppress, suppress);
    properties.move(&Component::get_CloseAtPageBreak, &Component::put_CloseAtPageBreak,
                    format.closeAtPageBreak);
    properties.move(&Component::get_CssClass, &Component::put_CssClass, format.cssClass);
    properties.move(&Component::get_HyperlinkText, &Component::put_HyperlinkText, hyperlink);
    properties.move(&Component::get_HyperlinkSetting, &Component::put_HyperlinkSetting,
                    format.hyperlinkSetting);
    properties.move(&Component::get_Rotation, &Component::put_Rotation, rotation);
    if (properties.isReading()) {
        format.visible = !suppress;
        if (!hyperlink.empty()) format.hyperlinkText = hyperlink;
        format.rotation = degrees[rotation == 1 || rotation == 2 ? rotation : 0];
    }
    return properties.result();
}

// The component's collection of formulas has a place for each of these.
struct FormulaPlace {
    LONG index;
    ConditionId condition;
};
constexpr FormulaPlace formulaPlaces[] = {
    {2, ConditionId::splitAdornment},     {0, ConditionId::objectVisibility}, {3, ConditionId::horAlignment},
    {1, ConditionId::keepObjectTogether}, {4, ConditionId::expand},           {5, ConditionId::toolTipText},
    {8, ConditionId::hyperlinkText},      {6, ConditionId::cssClassText}};

// The component counts its syntaxes from 1.
constexpr LONG basicSyntax = 2;
constexpr LONG ownSyntax = 1;

HRESULT readFormula(IOutsideFormula& from, ConditionId condition, RDFieldManager& manager,
                    RDReportObjectFormat& format) {
    Bstr text;
    if (const HRESULT result = from.get_Text(text.out()); failed(result) || text.view().empty())
        return result;
    LONG syntax = ownSyntax;
    if (const HRESULT result = from.get_Syntax(&syntax); failed(result)) return result;
    RDFormulaFieldDefinition* formula = nullptr;
    if (ErrorNumber error = manager.createFormulaField(u"???", formula, FormulaKind::condition,
                                                       describeCondition(condition).attributeCode,
                                                       static_cast<LONG>(condition))) {
        return setComErrorFromEngineError(Component::iid, error);
    }
    formula->setFormulaText(text.string(),
                            syntax == basicSyntax ? QVFormulaSyntax::basic : QVFormulaSyntax::varnock);
    format.setConditionFormula(formula, condition);
    return S_OK;
}

HRESULT writeFormula(const RDFormulaFieldDefinition& formula, LONG index, IOutsideFormulas& formulas) {
    CountedPtr<IOutsideFormula> outside;
    if (const HRESULT result = createInstance(describeOutsideFormula.id, outside); failed(result)) {
        return result;
    }
    if (const HRESULT result = outside->put_Text(Bstr(formula.text()).get()); failed(result)) return result;
    const LONG syntax = formula.syntax() == QVFormulaSyntax::basic ? basicSyntax : ownSyntax;
    if (const HRESULT result = outside->put_Syntax(syntax); failed(result)) return result;
    return formulas.put_Formula(index, outside.get());
}

}  // namespace

HRESULT RDReportObjectFormatInstance::readFromComponent(IOutsideObjectFormat* component) {
    if (!component) return E_OUTOFMEMORY;
    LONG alignment = 0;
    if (const HRESULT result = component->get_HorAlignment(&alignment); failed(result)) return result;
    horAlignment = isKnownAlignment(alignment) ? static_cast<QVAlignment>(alignment) : QVAlignment::standard;
    return moveOptions(*component, ExchangeDirection::read, *this);
}

HRESULT RDReportObjectFormatInstance::writeToComponent(IOutsideObjectFormat* component) const {
    if (!component) return E_OUTOFMEMORY;
    constexpr LONG centredByFormula = 7;
    LONG alignment = static_cast<LONG>(horAlignment);
    if (alignment == centredByFormula) alignment = centred;
    if (!isKnownAlignment(alignment)) alignment = 0;
    // The component may not have all alignments.
    HRESULT result = component->put_HorAlignment(alignment);
    if (failed(result)) result = component->put_HorAlignment(0);
    if (failed(result)) return result;
    RDReportObjectFormatInstance written = *this;
    return moveOptions(*component, ExchangeDirection::write, written);
}

HRESULT RDReportObjectFormat::readFromComponent(IOutsideObjectFormat* component, RDFieldManager* manager) {
    if (const HRESULT result = RDReportObjectFormatInstance::readFromComponent(component); failed(result)) {
        return result;
    }
    if (!manager) return E_POINTER;
    CountedPtr<IOutsideFormulas> formulas;
    if (const HRESULT result = component->get_ConditionFormulas(formulas.out());
        failed(result) || !formulas) {
        return result;
    }
    for (const FormulaPlace& place : formulaPlaces) {
        CountedPtr<IOutsideFormula> formula;
        HRESULT result = formulas->get_Formula(place.index, formula.out());
        if (succeeded(result) && formula) result = readFormula(*formula, place.condition, *manager, *this);
        if (failed(result)) return result;
    }
    return S_OK;
}

HRESULT RDReportObjectFormat::writeToComponent(IOutsideObjectFormat* component) const {
    if (const HRESULT result = RDReportObjectFormatInstance::writeToComponent(component); failed(result)) {
        return result;
    }
    CountedPtr<IOutsideFormulas> formulas;
    for (const FormulaPlace& place : formulaPlaces) {
        const RDFormulaFieldDefinition* formula = getConditionFormula(place.condition);
        if (!formula || formula->text().empty()) continue;
        HRESULT result = formulas ? S_OK : component->get_ConditionFormulas(formulas.out());
        if (succeeded(result) && !formulas) {
            result = createInstance(describeOutsideFormulas.id, formulas);
            if (succeeded(result)) result = component->put_ConditionFormulas(formulas.get());
        }
        if (succeeded(result)) result = writeFormula(*formula, place.index, *formulas);
        if (failed(result)) return result;
    }
    return S_OK;
}

}  // namespace varnock
