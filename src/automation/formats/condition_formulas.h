// The formulas that decide options, as hosts name, read and write them.
#pragma once

#include "automation/frame/arguments.h"
#include "fields/formats/condition_ids.h"
#include "fields/report/report_object.h"

namespace varnock {

class RDFieldFormat;
class RDFormatOptionsBase;
class RDFormulaFieldDefinition;
class RDReportObject;

// What refusals say about types of condition formulas.
inline constexpr TextView sectionConditionTypes =
    u"Sections and areas take types such as qvSectionAreaEnableSuppressConditionFormulaType, or "
    u"\"Suppress\", as far as they have the option. No formula hides areas for drill-down: set "
    u"HideForDrillDown.";
inline constexpr TextView objectConditionTypes =
    u"Objects take types such as qvColorConditionFormulaType, or \"FontColor\", as far as they have the "
    u"option. Those with \"SectionArea\" in their names are for sections. Rotation, ZeroValueString, "
    u"UseSystemDefault and TightVertical take no formula: set the property, where there is one.";

// By number or name. An unknown name is E_INVALIDARG.
LONG conditionTypeOf(const Argument& type);
// `none` for a number that stands for no formula.
ConditionId conditionOfType(LONG type) noexcept;

// Empty without a formula.
CString textOfFormula(const RDFormulaFieldDefinition* formula);
// Like `textOfFormula`; the report also notes in which syntax the formula is written.
CString handOutFormulaText(const RDFormulaFieldDefinition* formula);

// What a formula formats decides which texts compile.
struct FormattedThing {
    RDFieldDefinition* field = nullptr;
    ReportObject* object = nullptr;
};
// The option's formula gets the text, or a new one does, which the caller gives to the option. A text that
// doesn't compile is kept, and fails the next run.
RDFormulaFieldDefinition& writeCondition(RDReportDocument& document, RDFormulaFieldDefinition* present,
                                         ConditionId option, TextView text, FormattedThing formatted);
void writeCondition(RDReportDocument& document, RDFormatOptionsBase& record, ConditionId option,
                    TextView text, FormattedThing formatted = {});

// The part that has the option for values of the field; none for options that no field format has.
RDFormatOptionsBase* partForCondition(RDFieldFormat& format, ConditionId option,
                                      const RDFieldDefinition* field);

// The row for an object's `ConditionFormula`. It works in every state of the section.
struct ObjectConditions {
    CString operator()(RDReportObject& object, Argument type) const;
    void operator()(RDReportObject& object, Argument type, TextView text) const;

    bool (*serves)(LONG type);
};

// Whether the number stands for a formula of the border or of the object's own format.
constexpr bool isObjectCondition(LONG type) {
    return type >= 40 && type < 80;
}

}  // namespace varnock
