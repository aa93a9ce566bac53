// The values of the groups to which a cell or header of a grid belongs, for use in its formulas.
#pragma once

#include "model/grids/grid_object.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

// The values of a cell's or header's groups. Formulas can use them while an `RDGridObject::ShownCell` exists.
class GridValueMap final : public GridCellValues {
public:
    // For a header, either the row or the column is null.
    GridValueMap(const DSGridHeaderNode* row, const DSGridHeaderNode* column, const RDGridObject& grid);

    DSFieldDataValue* findValue(const RDGridGroup& group) const override;
    DSFieldDataValue* findValue(TextView name) const override;

private:
    struct Entry {
        const RDGridGroup* group;
        CountedPtr<DSFieldDataValue> value;
    };

    std::vector<Entry> entries_;
    // The value that formulas get in an OLAP grid for a level to which the cell doesn't belong.
    mutable CountedPtr<DSFieldDataValue> undefined_;
    bool isOfCube_;
};

}  // namespace varnock
