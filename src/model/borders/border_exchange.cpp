// Exchanges the border of a report object with an outside component.
#include "fields/formats/component_properties.h"
#include "fields/formats/format_component_interfaces.h"
#include "fields/formats/outside_formulas.h"
#include "model/borders/border.h"

namespace varnock {

namespace {

using Component = IOutsideBorder;

// Takes every number from 0 up to `dotted` as known, so a new style placed after `dotted` needs a
// new limit here.
bool isKnownLine(LONG style) {
    return style >= 0 && style <= static_cast<LONG>(QVLineStyle::dotted);
}

// Exchanges a line style. Styles that can't be drawn become `none` in both directions.
template <class Properties, class Get, class Put>
void moveLine(Properties& properties, Get get, Put put, QVLineStyle& style) {
    LONG passed = isKnownLine(static_cast<LONG>(style)) ? static_cast<LONG>(style) : 0;
    properties.move(get, put, passed);
    // Checks the number before the cast, so a value such as -1 from the component never reaches
    // the border. When writing, the border's style stays as it is.
    if (properties.isReading()) style = static_cast<QVLineStyle>(isKnownLine(passed) ? passed : 0);
}

// Serves both directions with one list of properties, so reading and writing can't drift apart.
// That is why `border` isn't const, even for writing.
HRESULT moveOptions(Component& component, ExchangeDirection direction, RDAdornmentTypeInstance& border) {
    ComponentProperties<Component> properties(component, direction, ExchangeFailure::endsExchange);
    const auto moveSides = [&] {
        moveLine(properties, &Component::get_LeftLineStyle, &Component::put_LeftLineStyle,
                 border.leftLineStyle);
        moveLine(properties, &Component::get_RightLineStyle, &Component::put_RightLineStyle,
                 border.rightLineStyle);
        moveLine(properties, &Component::get_TopLineStyle, &Component::put_TopLineStyle, border.topLineStyle);
        moveLine(properties, &Component::get_BottomLineStyle, &Component::put_BottomLineStyle,
                 border.bottomLineStyle);
    };
    moveSides();
    properties.move(&Component::get_TightHorizontal, &Component::put_TightHorizontal, border.tightHorizontal);
    properties.move(&Component::get_DropShadow, &Component::put_DropShadow, border.dropShadow);
    properties.move(&Component::get_BorderColour, &Component::put_BorderColour, border.borderColor);
    properties.move(&Component::get_BackColour, &Component::put_BackColour, border.backColor);
    return properties.result();
}

// The places of the formulas in the component's collection.
constexpr OutsideFormulaPlace formulaPlaces[] = {
    {0, ConditionId::leftLineStyle},   {1, ConditionId::rightLineStyle}, {2, ConditionId::topLineStyle},
    {3, ConditionId::bottomLineStyle}, {6, ConditionId::borderColour},   {5, ConditionId::backgroundColour},
    {4, ConditionId::dropShadow}};

}  // namespace

// A missing component gives E_INVALIDARG here, while RDAdornmentType checks first and answers
// E_POINTER.
HRESULT RDAdornmentTypeInstance::readFromComponent(IOutsideBorder* component) {
    return component ? moveOptions(*component, ExchangeDirection::read, *this) : E_INVALIDARG;
}

HRESULT RDAdornmentTypeInstance::writeToComponent(IOutsideBorder* component) const {
    if (!component) return E_INVALIDARG;
    // moveOptions needs an object it may change, and this method is const, so it works on a copy.
    RDAdornmentTypeInstance written = *this;
    // Without this line, a border with round corners would reach the component with its shadow
    // switched off.
    written.dropShadow = dropShadow;  // copies with round corners have no shadow
    return moveOptions(*component, ExchangeDirection::write, written);
}

// Reads the plain options first and the formulas after them. Without a manager the formulas are
// left out, and the call still succeeds with the options alone.
HRESULT RDAdornmentType::readFromComponent(IOutsideBorder* component, RDFieldManager* manager) {
    if (!component) return E_POINTER;
    // The base class does the reading of the options. If it fails, the formulas aren't touched.
    if (const HRESULT result = RDAdornmentTypeInstance::readFromComponent(component); failed(result))
        return result;
    return manager ? readOutsideFormulas(*component, formulaPlaces, *manager, *this) : S_OK;
}

// Keeps the same order as reading: options, then formulas at the places listed in formulaPlaces. A
// failure with the options ends the call before any formula is written.
HRESULT RDAdornmentType::writeToComponent(IOutsideBorder* component) const {
    if (!component) return E_POINTER;
    if (const HRESULT result = RDAdornmentTypeInstance::writeToComponent(component); failed(result))
        return result;
    return writeOutsideFormulas(*component, formulaPlaces, *this);
}

}  // namespace varnock
