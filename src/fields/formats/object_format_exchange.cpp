// Exchanges the format of a report object with a COM component outside the library.
#include "fields/formats/component_properties.h"
#include "fields/formats/object_format.h"
#include "fields/formats/outside_formulas.h"

namespace varnock {

namespace {

using Component = IOutsideObjectFormat;

constexpr LONG centred = static_cast<LONG>(QVAlignment::centred);

bool isKnownAlignment(LONG alignment) {
    return alignment >= 0 && alignment <= static_cast<LONG>(QVAlignment::justified);
}

// Exchanges all options except the alignment.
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
                    format.openAtPageBreak);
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

// The indexes of the formulas in the component's collection.
constexpr OutsideFormulaPlace formulaPlaces[] = {
    {2, ConditionId::splitAdornment},     {0, ConditionId::objectVisibility}, {3, ConditionId::horAlignment},
    {1, ConditionId::keepObjectTogether}, {4, ConditionId::expand},           {5, ConditionId::toolTipText},
    {8, ConditionId::hyperlinkText},      {6, ConditionId::cssClassText}};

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
    // Uses the default alignment if the component doesn't support this one.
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
    return manager ? readOutsideFormulas(*component, formulaPlaces, *manager, *this) : E_POINTER;
}

HRESULT RDReportObjectFormat::writeToComponent(IOutsideObjectFormat* component) const {
    if (const HRESULT result = RDReportObjectFormatInstance::writeToComponent(component); failed(result)) {
        return result;
    }
    return writeOutsideFormulas(*component, formulaPlaces, *this);
}

}  // namespace varnock
