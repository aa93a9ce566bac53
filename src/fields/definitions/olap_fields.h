// Fields of OLAP grids: the dimensions of a cube, the levels of each, and the value of the cube's cells.
#pragma once

#include "fields/definitions/field_definition.h"
#include "fields/report/olap_cubes.h"

namespace varnock {

// The value of the cells. A report has at most one such field, which exists as long as its field manager.
class RDOlapGridSummaryFieldDefinition : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDOlapGridSummaryFieldDefinition)

    explicit RDOlapGridSummaryFieldDefinition(RDFieldManagerBase* owner = nullptr);

    FieldKind getKind() const override { return FieldKind::olapGridSummary; }

    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
};

// The base class of dimensions and levels.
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
    // Null if the report no longer has the cube.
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
    // Null if the dimension was deleted.
    RDOlapDimensionFieldDefinition* dimension() const noexcept {
        return static_cast<RDOlapDimensionFieldDefinition*>(dimension_.get());
    }
    std::int16_t level() const noexcept { return level_; }
    // Returns a name such as "Time, Level 1". The top level, which has only the member "All", isn't counted.
    CString getDisplayName() const override;

    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    FieldReference dimension_;
    std::int16_t level_ = -1;
};

}  // namespace varnock
