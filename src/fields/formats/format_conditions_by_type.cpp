/*
 * Lets hosts set and read the condition formulas of format options by type number. One table links
 * each number to a property name and a condition id, and both lookups scan it. Setting takes the
 * number through the table to the id, checks that the record has an option with this id, fetches
 * its formula, lets updateConditionFormula edit or replace it, and stores the result in the
 * record. Reading uses the same table and then asks the record directly.
 */
#include "fields/formats/format_conditions_by_type.h"

#include <algorithm>

#include "fields/definitions/formula_field.h"
#include "fields/formats/condition_slot.h"
#include "fields/manager/field_manager.h"
#include "foundation/automation/com_errors.h"
#include "foundation/text/text_compare.h"

namespace varnock {

namespace {

using Id = ConditionId;

// Both lookups take the first match, so numbers and names must be unique; the order has no other
// effect. Gaps such as 66 or 113 count as unknown types. The last value, true for DecimalPlaces
// but left out for UseLeadingZero, decides whether a new text replaces the formula object or
// changes it in place.
constexpr ConditionFormulaType types[] = {
    {20, u"BooleanOutputType", Id::booleanOutputType},
    {40, u"LeftLineStyle", Id::leftLineStyle},
    {41, u"RightLineStyle", Id::rightLineStyle},
    {42, u"TopLineStyle", Id::topLineStyle},
    {43, u"BottomLineStyle", Id::bottomLineStyle},
    {44, u"HasDropShadow", Id::dropShadow},
    {45, u"BackColor", Id::backgroundColour},
    {46, u"BorderColor", Id::borderColour},
    {47, u"EnableTightHorizontal", Id::tightHorizontal},
    {60, u"Suppress", Id::objectVisibility},
    {61, u"KeepTogether", Id::keepObjectTogether},
    {62, u"CloseAtPageBreak", Id::splitAdornment},
    {63, u"HorAlignment", Id::horAlignment},
    {64, u"CanGrow", Id::expand},
    {65, u"ToolTipText", Id::toolTipText},
    {67, u"HyperLink", Id::hyperlinkText},
    {80, u"SuppressIfDuplicated", Id::suppressIfDuplicated},
    {100, u"DecimalPlaces", Id::decimalPlaces, true},
    {101, u"RoundingType", Id::roundingType, true},
    {102, u"UseLeadingZero", Id::useLeadingZero},
    {103, u"NegativeType", Id::negativeType, true},
    {104, u"CurrencySymbolType", Id::currencySymbolType, true},
    {105, u"SuppressIfZero", Id::suppressIfZero},
    {106, u"ThousandsSeparators", Id::thousandsSeparators, true},
    {107, u"ThousandSymbol", Id::thousandSymbol, true},
    {108, u"DecimalSymbol", Id::decimalSymbol, true},
    {109, u"CurrencySymbol", Id::currencySymbol, true},
    {110, u"UseOneSymbolPerPage", Id::useOneSymbolPerPage, true},
    {111, u"CurrencyPositionType", Id::currencyPosition, true},
    {112, u"DisplayReverseSign", Id::displayReverseSign},
    {114, u"AllowFieldClipping", Id::allowFieldClipping, true},
    {120, u"YearType", Id::yearType},
    {121, u"MonthType", Id::monthType},
    {122, u"DayType", Id::dayType},
    {123, u"DateWindowsDefaultType", Id::dateWindowsDefaultType},
    {124, u"DateOrder", Id::dateOrder},
    {125, u"LeadingDayType", Id::dayOfWeekType},
    {126, u"LeadingDaySeparator", Id::dayOfWeekSeparator},
    {127, u"LeadingDayPosition", Id::dayOfWeekPosition},
    {128, u"DateFirstSeparator", Id::dateFirstSeparator},
    {129, u"DateSecondSeparator", Id::dateSecondSeparator},
    {130, u"DateEraType", Id::eraType},
    {131, u"DateCalendarType", Id::calendarType},
    {132, u"DatePrefixSeparator", Id::datePrefixSeparator},
    {133, u"DateSuffixSeparator", Id::dateSuffixSeparator},
    {134, u"LeadingDayEnclosure", Id::dayOfWeekEnclosure},
    {140, u"DateTimeOrder", Id::dateTimeOrder},
    {141, u"DateTimeSeparator", Id::dateTimeSeparator},
    {160, u"TimeBase", Id::timeBase},
    {161, u"AmPmType", Id::amPmType},
    {162, u"HourType", Id::hourType},
    {163, u"MinuteType", Id::minuteType},
    {164, u"SecondType", Id::secondType},
    {165, u"PmString", Id::pmString},
    {166, u"AmString", Id::amString},
    {167, u"MinuteSecondSeparator", Id::minuteSecondSeparator},
    {168, u"HourMinuteSeparator", Id::hourMinuteSeparator},
    {180, u"FontColor", Id::fontColour},
    {181, u"Font", Id::fontName},
    {182, u"FontStyle", Id::fontStyle},
    {183, u"FontSize", Id::fontSize},
    {184, u"FontStrikeOut", Id::fontStrikeOut},
    {185, u"FontUnderLine", Id::fontUnderline},
    {200, u"TextFormat", Id::textInterpretation},
    {220, u"CaptionFormula", Id::onDemandSubreport},
    {221, u"DrillDownTabTextFormula", Id::subreportTabText},
};

}  // namespace

// The result points into the static table, so it stays valid. Type 180 gives the FontColor entry,
// and 66 gives null.
const ConditionFormulaType* findConditionFormulaType(LONG type) noexcept {
    const auto* found = std::ranges::find(types, type, &ConditionFormulaType::type);
    return found != std::end(types) ? found : nullptr;
}

HRESULT getConditionFormulaTypeByName(TextView propertyName, LONG& type) {
    const auto* found = std::ranges::find_if(types, [&](const ConditionFormulaType& one) {
        return compareStringsNoCase(one.propertyName, propertyName) == 0;
    });
    // `type` keeps its old value if no name matches.
    if (found == std::end(types)) return E_INVALIDARG;
    type = found->type;
    return S_OK;
}

ErrorNumber updateConditionFormula(const ConditionFormulaType& type, const CString& text,
                                   QVFormulaSyntax syntax, RDFieldManager& manager,
                                   RDFormulaFieldDefinition*& formula) {
    // `formula` is both input and output: here it may come back as another object, while the path
    // below keeps the same one, so whoever else holds it gets the new text too.
    if (!formula || type.getsNewFormula)
        return manager.createConditionFormula(type.condition, text, syntax, formula);
    // Only a formula in use is compiled at once, and not while the manager defers compiling.
    formula->setFormulaText(text, syntax);
    // Ignores errors, which are reported when the formula runs.
    if (formula->useCount() > 0 && !manager.defersCompiling()) formula->compile().ignore();
    // A text that doesn't compile still counts as success; only a failure to create a formula
    // reaches the caller.
    return errors::none;
}

HRESULT setConditionFormulaByType(RDFormatOptionsBase& record, LONG type, const CString& text,
                                  QVFormulaSyntax syntax, RDFieldManager& manager, const IID& interfaceId) {
    const ConditionFormulaType* known = findConditionFormulaType(type);
    // Dereferences `known`, so it may run only after the null test that comes first in the
    // condition below.
    const auto decidesType = [&](const FormatOption& option) { return option.condition == known->condition; };
    // An unknown type and an option that the record lacks both give S_OK, so the host can't tell
    // them from success.
    if (!known || std::ranges::none_of(record.options(), decidesType)) return S_OK;
    RDFormulaFieldDefinition* formula = record.getConditionFormula(known->condition);
    if (ErrorNumber error = updateConditionFormula(*known, text, syntax, manager, formula)) {
        return setComErrorFromEngineError(interfaceId, error);
    }
    // Needed because the update may have put a new object in `formula`. After an error this isn't
    // reached, and the record keeps the formula it had.
    record.setConditionFormula(formula, known->condition);
    return S_OK;
}

RDFormulaFieldDefinition* getConditionFormulaByType(const RDFormatOptionsBase& record, LONG type) {
    const ConditionFormulaType* known = findConditionFormulaType(type);
    return known ? record.getConditionFormula(known->condition) : nullptr;
}

}  // namespace varnock
