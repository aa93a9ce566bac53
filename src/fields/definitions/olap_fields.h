// Fields of OLAP grids: the dimensions of a cube, the levels of each, and the value of the cube's cells.
#pragma once

#include "fields/definitions/field_definition.h"
#include "fields/report/olap_cubes.h"

namespace varnock {

// A report has one at most, which lives as long as its field manager.
class RDOlapGridSummaryFieldDefinition : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDOlapGridSummaryFieldDefinition)

    explicit RDOlapGridSummaryFieldDefinition(RDFieldManagerBase* owner = nullptr);

    FieldKind getKind() const override { return FieldKind::olapGridSummary; }

    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
};

// A dimension or a level.
class OlapMemberField : public RDFieldDefinition {
public:
    using RDFieldDefinition::RDFieldDefinition;

    virtual CString getDisplayName() const = 0;
    bool endsWithLastClaim() const override { return true; }
};

class RDOlapDimensionFieldDefinition : public OlapMemberField {
    VARNOCK_RUNTIME_CLASS(RDOlapDimensionFieldDefinition)

    explicit RDOlapDimensionFieldDefinition(RDFieldManagerBase* owner = nullptr) : OlapMemberField(owner) {}
    // The field has the name of its dimension.
    RDOlapDimensionFieldDefinition(RDFieldManagerBase* owner, RDOlapCubeInfo& cube, const CString& name);

    FieldKind getKind() const override { return FieldKind::olapDimension; }
    // None when the report has lost it.
    RDOlapCubeInfo* cube() const noexcept { return cube_.get(); }
    const CString& dimensionName() const noexcept { return dimensionName_; }
    CString getDisplayName() const override { return dimensionName_; }

    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    RDOLAPCubeManager* reportCubes() const;

    OlapCubePtr cube_;
    CString dimensionName_;
};

// One level of a dimension.
class RDOlapGenerationFieldDefinition : public OlapMemberField {
    VARNOCK_RUNTIME_CLASS(RDOlapGenerationFieldDefinition)

    explicit RDOlapGenerationFieldDefinition(RDFieldManagerBase* owner = nullptr) : OlapMemberField(owner) {}
    RDOlapGenerationFieldDefinition(RDFieldManagerBase* owner, RDOlapDimensionFieldDefinition& dimension,
                                    std::int16_t level);

    FieldKind getKind() const override { return FieldKind::olapGeneration; }
    // None when it was deleted.
    RDOlapDimensionFieldDefinition* dimension() const noexcept {
        return static_cast<RDOlapDimensionFieldDefinition*>(dimension_.get());
    }
    std::int16_t level() const noexcept { return level_; }
    // "Time, Level 1": people count the levels below the one that holds all members.
    CString getDisplayName() const override;

    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    FieldReference dimension_;
    std::int16_t level_ = -1;
};

}  // namespace varnock
