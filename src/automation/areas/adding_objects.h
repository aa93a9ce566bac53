// The members by which hosts put objects into a section and take them out. Each answers the new object's
// proxy.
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

// Whether the formula still is as `AddUnboundFieldObject` makes it, or just names a column. Any other is
// somebody's own.
bool isUnbound(const RDFormulaFieldDefinition& formula);

// The object was made for the section, which grows to hold it.
AddedObject placeObject(std::unique_ptr<RDReportObject> object, POINT place, SIZE size);

struct AddingMembers {
    // --- adding_fields.cpp
    static AddedObject AddFieldObject(RDSection& section, Argument field, LONG left, LONG top);
    static AddedObject AddBlobFieldObject(RDSection& section, Argument field, LONG left, LONG top);
    static AddedObject AddSpecialVarFieldObject(RDSection& section, host::QVSpecialVarType type, LONG left,
                                                LONG top);
    static AddedObject AddSummaryFieldObject(RDSection& section, Argument field, host::QVSummaryType type,
                                             LONG left, LONG top, Argument secondFieldOrFactor);
    // With a formula of its own, to which hosts give its source later.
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
    // The new chart has bars side by side, and no fields yet.
    static AddedObject AddGraphObject(RDSection& section, host::QVGraphDataType type, LONG left, LONG top,
                                      Argument crossTab);

    // A field of the details takes its heading with it.
    static void DeleteObject(RDSection& section, Argument object);
};

}  // namespace varnock
