// Reads and writes the formulas that decide options. Hosts select an option by the name or number of its
// condition type.
#pragma once

#include "automation/frame/arguments.h"
#include "fields/formats/condition_ids.h"
#include "fields/report/report_object.h"

namespace varnock {

class RDFieldFormat;
class RDFormatOptionsBase;
class RDFormulaFieldDefinition;
class RDReportObject;

// Advice for the error message if a host names an unsuitable condition type.
inline constexpr TextView sectionConditionTypes =
    u"Sections and areas accept types such as qvSectionAreaEnableSuppressConditionFormulaType, or "
    u"\"Suppress\", if they have the option. A formula can't hide an area for drill-down: set "
    u"HideForDrillDown instead.";
inline constexpr TextView objectConditionTypes =
    u"Objects accept types such as qvColorConditionFormulaType, or \"FontColor\", if they have the option. "
    u"Types with \"SectionArea\" in their names are for sections. Rotation, ZeroValueString, "
    u"UseSystemDefault and TightVertical can't have a formula: set the property instead, if there is one.";

// Returns the number of a condition type, given by its number or name. Refuses unknown names with
// E_INVALIDARG.
LONG conditionTypeOf(const Argument& type);
// Returns `none` for a number that isn't a condition type.
ConditionId conditionOfType(LONG type) noexcept;

// Returns an empty text for null.
CString textOfFormula(const RDFormulaFieldDefinition* formula);
// Returns the formula's text, and stores its syntax for the report's LastGetFormulaSyntax.
CString handOutFormulaText(const RDFormulaFieldDefinition* formula);

// The field or object that a formula formats. It determines the type of `CurrentFieldValue`, for example.
struct FormattedThing {
    RDFieldDefinition* field = nullptr;
    ReportObject* object = nullptr;
};
// Sets the text of the option's formula. If there is none yet, creates one, which the caller must store in
// the option. Keeps a text that doesn't compile: the next run fails.
RDFormulaFieldDefinition& writeCondition(RDReportDocument& document, RDFormulaFieldDefinition* present,
                                         ConditionId option, TextView text, FormattedThing formatted);
void writeCondition(RDReportDocument& document, RDFormatOptionsBase& record, ConditionId option,
                    TextView text, FormattedThing formatted = {});

// Returns the part of the format that has the option for values of the field, or null if no part has it.
RDFormatOptionsBase* partForCondition(RDFieldFormat& format, ConditionId option,
                                      const RDFieldDefinition* field);

// The member `ConditionFormula` of objects, which hosts can set at any time, even while a job runs.
struct ObjectConditions {
    CString operator()(RDReportObject& object, Argument type) const;
    void operator()(RDReportObject& object, Argument type, TextView text) const;

    bool (*serves)(LONG type);
};

// Whether the type belongs to QVBorderConditionFormulaType or QVObjectFormatConditionFormulaType.
constexpr bool isObjectCondition(LONG type) {
    return type >= 40 && type < 80;
}

}  // namespace varnock
