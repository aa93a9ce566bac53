// A condition that fixes a dimension at one of its members, if a grid or chart doesn't show the dimension.
#pragma once

#include "fields/definitions/field_reference.h"
#include "model/olap/dimension_selection.h"

namespace varnock {

class ArchiveFields;
class FieldCollector;
class RDFieldManagerBase;
class RDOlapDimensionFieldDefinition;
class RDOlapGridQualifyDimCondition;

using QualifyDimConditions = std::vector<RDOlapGridQualifyDimCondition>;

// Selects the member by the values of fields or by a parameter, or always selects the same one.
class RDOlapGridQualifyDimCondition : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDOlapGridQualifyDimCondition)

    // Creates an empty condition for loading.
    RDOlapGridQualifyDimCondition() = default;
    explicit RDOlapGridQualifyDimCondition(RDOlapDimensionFieldDefinition& dimension,
                                           const CString& member = {});

    RDOlapDimensionFieldDefinition* dimensionField() const noexcept;
    CString dimensionName() const;

    // Returns the fields that haven't been deleted.
    std::vector<RDFieldDefinition*> getFields() const;
    void addField(RDFieldDefinition& field);
    bool isFieldForm() const { return !getFields().empty(); }

    const CString& parameterName() const noexcept { return parameterName_; }
    // Clears the member's caption if the parameter changes.
    void setParameterName(const CString& name);
    // None if the report has no such parameter.
    RDFieldDefinition* findParameter() const;

    bool isFixed() const { return parameterName_.empty() && !isFieldForm(); }
    void collectFields(FieldCollector& collector) const;

    void fields(RecordFields& record, const RDFieldManagerBase& manager);
    ErrorNumber loadArchive(CArchive& archive) override;
    // Reads a list of conditions of the oldest files.
    static void readArchivedList(ArchiveFields& fields, QualifyDimConditions& conditions);

    // The unique name or path of the member. If a parameter selects the member, this is the last one that was
    // selected.
    CString memberName;
    // The caption of the parameter's member, for use while the cube is unavailable.
    CString memberCaption;
    // The members that the fields may select, from an older file. Null once the grid's view has taken them
    // over.
    OlapSelectionPtr selection;

private:
    FieldReference dimension_;
    std::vector<FieldReference> fields_;
    CString parameterName_;
    // Marks the parameter as used, because a run requests only values for used parameters.
    FieldReference usedParameter_;
    LONG kind_ = 0;  // not used, but saved for other readers of the report
};

// None if the dimension has no condition.
const RDOlapGridQualifyDimCondition* findQualifyDimCondition(const QualifyDimConditions& conditions,
                                                             const CString& dimension);
// Whether both lists fix the same dimensions at the same members, in any order.
bool qualifyDimConditionsEqual(const QualifyDimConditions& a, const QualifyDimConditions& b);

// Read or write the reference to a field, or a list of references. `olapFieldList` removes null references
// from the list, and returns whether the list in the file has any elements, including null.
void olapFieldReference(RecordFields& record, FieldReference& field, const RDFieldManagerBase& manager);
bool olapFieldList(RecordFields& record, std::vector<FieldReference>& fields,
                   const RDFieldManagerBase& manager);

}  // namespace varnock
