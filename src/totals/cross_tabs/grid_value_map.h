// The values of the groups that one cell or header of a grid stands in, for its formulas.
#pragma once

#include "model/grids/grid_object.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

// An `RDGridObject::ShownCell` makes it known to formulas while the cell or header is formatted.
class GridValueMap final : public GridCellValues {
public:
    // A header has only a row, or only a column.
    GridValueMap(const DSGridHeaderNode* row, const DSGridHeaderNode* column, const RDGridObject& grid);

    DSFieldDataValue* findValue(const RDGridGroup& group) const override;
    DSFieldDataValue* findValue(TextView name) const override;

private:
    struct Entry {
        const RDGridGroup* group;
        CountedPtr<DSFieldDataValue> value;
    };

    std::vector<Entry> entries_;
    // In an OLAP grid, what formulas get for a level that the cell doesn't stand in.
    mutable CountedPtr<DSFieldDataValue> undefined_;
    bool isOfCube_;
};

}  // namespace varnock
