// The members that add objects to a section and delete them. Those that add one return its proxy.
#pragma once

#include "automation/fields/field_enumerations_interfaces.h"
#include "automation/frame/member_rows.h"
#include "automation/objects/object_enumerations_interfaces.h"

namespace varnock {

inline constexpr TextView whereTotalsGo =
    u"Summaries, charts and cross-tabs go into a header or footer of the report or of a group.";

class RDFormulaFieldDefinition;
class RDReportObject;
class RDSection;

using AddedObject = CountedPtr<CZProxy>;

// Whether `AutoSetUnboundFieldSource` may bind the formula to a column: `AddUnboundFieldObject` made it, and
// it has its first text or is just a column.
bool isUnbound(const RDFormulaFieldDefinition& formula);

// Inserts the object into the section for which it was made. The section grows to fit it.
AddedObject placeObject(std::unique_ptr<RDReportObject> object, POINT position, SIZE size);

struct AddingMembers {
    // --- adding_fields.cpp
    static AddedObject AddFieldObject(RDSection& section, Argument field, LONG left, LONG top);
    static AddedObject AddBlobFieldObject(RDSection& section, Argument field, LONG left, LONG top);
    static AddedObject AddSpecialVarFieldObject(RDSection& section, host::QVSpecialVarType type, LONG left,
                                                LONG top);
    static AddedObject AddSummaryFieldObject(RDSection& section, Argument field, host::QVSummaryType type,
                                             LONG left, LONG top, Argument secondFieldOrFactor);
    // Creates a formula for the object. Hosts set its source later.
    static AddedObject AddUnboundFieldObject(RDSection& section, host::QVFieldValueType type, LONG left,
                                             LONG top);

    // --- adding_objects.cpp
    static AddedObject AddTextObject(RDSection& section, TextView text, LONG left, LONG top,
                                     Argument formatText);
    static AddedObject AddLineObject(RDSection& section, LONG left, LONG top, LONG right, LONG bottom,
                                     Argument endSection);
    static AddedObject AddBoxObject(RDSection& section, LONG left, LONG top, LONG right, LONG bottom,
                                    Argument endSection);
    static AddedObject AddPictureObject(RDSection& section, TextView path, LONG left, LONG top);
    static AddedObject AddCrossTabObject(RDSection& section, LONG left, LONG top);
    static AddedObject AddSubreportObject(RDSection& section, TextView name, LONG left, LONG top);
    static AddedObject ImportSubreport(RDSection& section, TextView path, LONG left, LONG top);
    // The new chart has bars side by side and no fields.
    static AddedObject AddGraphObject(RDSection& section, host::QVGraphDataType type, LONG left, LONG top,
                                      Argument crossTab);

    // Deletes the heading of a field in the details, too.
    static void DeleteObject(RDSection& section, Argument object);
};

}  // namespace varnock
