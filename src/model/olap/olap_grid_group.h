// A row or column of an OLAP grid's design: one level of one dimension.
#pragma once

#include "model/grids/grid_group.h"
#include "model/grids/index_pair.h"
#include "model/olap/dimension_selection.h"

namespace varnock {

class RDOlapGenerationFieldDefinition;

// Groups of the same dimension follow each other. Only those of the innermost dimension have cells.
class RDOlapGridGroup : public RDGridGroup {
    VARNOCK_RUNTIME_CLASS(RDOlapGridGroup)

    // Creates an empty group for loading.
    explicit RDOlapGridGroup(GridAxis axis, RDGridObject* grid = nullptr) : RDGridGroup(axis, grid) {}
    RDOlapGridGroup(GridAxis axis, RDGridObject& grid, RDOlapGenerationFieldDefinition& field,
                    bool takesCells);

    RDFieldDefinition* getConditionField() const override { return field_.get(); }
    RDFieldDefinition* getHeaderField() const override { return field_.get(); }
    // Return an empty name and level 0 if the field has been deleted.
    CString dimensionName() const;
    LONG level() const;
    // Whether the grid has totals of the next inner group: only if that is another level of the same
    // dimension.
    bool hasTotal() const override;

    void fields(RecordFields& record);
    ErrorNumber loadArchive(CArchive& archive) override;

    // All groups of a dimension share `selection` and `levelRange`, which the grid saves. `selection` is null
    // once the grid's view has taken it over.
    OlapSelectionPtr selection;
    std::shared_ptr<RDIndexPair> levelRange;

private:
    void attach() override;
    const RDOlapGenerationFieldDefinition* generation() const;

    FieldReference field_;
};

}  // namespace varnock
