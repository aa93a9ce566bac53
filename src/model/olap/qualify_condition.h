// Holds a dimension that a grid or chart doesn't show at one of its members.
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

// The member is the value of the first of its fields that has one; or that of a parameter; or a fixed one.
class RDOlapGridQualifyDimCondition : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDOlapGridQualifyDimCondition)

    // For reading.
    RDOlapGridQualifyDimCondition() = default;
    explicit RDOlapGridQualifyDimCondition(RDOlapDimensionFieldDefinition& dimension,
                                           const CString& member = {});

    RDOlapDimensionFieldDefinition* dimensionField() const noexcept;
    CString dimensionName() const;

    // Without those that were deleted.
    std::vector<RDFieldDefinition*> getFields() const;
    void addField(RDFieldDefinition& field);
    bool isFieldForm() const { return !getFields().empty(); }

    const CString& parameterName() const noexcept { return parameterName_; }
    // The caption of another parameter's member is forgotten.
    void setParameterName(const CString& name);
    // None when the report has none of that name.
    RDFieldDefinition* findParameter() const;

    bool isFixed() const { return parameterName_.empty() && !isFieldForm(); }
    void collectFields(FieldCollector& collector) const;

    void fields(RecordFields& record, const RDFieldManagerBase& manager);
    ErrorNumber loadArchive(CArchive& archive) override;
    // Reads a list of conditions of the oldest files.
    static void readArchivedList(ArchiveFields& fields, QualifyDimConditions& conditions);

    // Its unique name or path; with a parameter, the value that was shown last.
    CString memberName;
    // Of the parameter's member, for when the cube is out of reach.
    CString memberCaption;
    // Of older files: the members that the fields may name.
    OlapSelectionPtr selection;

private:
    FieldReference dimension_;
    std::vector<FieldReference> fields_;
    CString parameterName_;
    // Runs ask only for parameters that are in use.
    FieldReference usedParameter_;
    LONG kind_ = 0;  // kept for other readers of the report
};

// None when there is none for the dimension.
const RDOlapGridQualifyDimCondition* findQualifyDimCondition(const QualifyDimConditions& conditions,
                                                             const CString& dimension);
// Whether both lists hold the same dimensions at the same fixed members, in any order.
bool qualifyDimConditionsEqual(const QualifyDimConditions& a, const QualifyDimConditions& b);

// The reference to a field, and a list of such references behind its count. Those to no field are left out,
// but count where `olapFieldList` answers whether the record has any.
void olapFieldReference(RecordFields& record, FieldReference& field, const RDFieldManagerBase& manager);
bool olapFieldList(RecordFields& record, std::vector<FieldReference>& fields,
                   const RDFieldManagerBase& manager);

}  // namespace varnock
