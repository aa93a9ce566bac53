// The values that a cross-tab or OLAP grid shows for one group of the report: headers of rows and columns,
// and cells.
#pragma once

#include <vector>

#include "fields/values/data_value.h"
#include "foundation/objects/observed_ptr.h"
#include "model/grids/grid_axis.h"
#include "platform/base/counted.h"
#include "platform/text/string.h"

namespace varnock {

class DSValueGrid;
class RDFieldDefinition;
class RDFieldFormat;
class RDGridGroup;
class RDGridObject;

// The header of one row or column.
struct DSGridHeaderNode {
    GridAxis axis = GridAxis::rows;
    // In a cross-tab, 0 for the grand total, and then the number of the group from the outermost on. In an
    // OLAP grid, the index for `RDGridObject::getEntry`.
    WORD level = 0;
    // The index in stored order.
    WORD position = 0;
    // Whether this is the group of "others": all records outside the top or bottom groups. It has none of the
    // values below.
    bool isOthersGroup = false;
    // In an OLAP grid, whether the member has no row or column of cells.
    bool isNonLeaf = false;
    // The value of the condition field, or null. In a specified order, this is the number of the group
    // instead, and `secondValue` is the condition field's value for records outside the specified groups.
    CountedPtr<DSFieldDataValue> groupValue;
    CountedPtr<DSFieldDataValue> secondValue;
    // The result of the group's name formula.
    CountedPtr<DSFieldDataValue> nameValue;
    // Null on the outermost level, because the grand total of a cross-tab doesn't count as a parent.
    const DSGridHeaderNode* parent = nullptr;
    // In stored order. The children of the grand total are the outermost groups.
    std::vector<const DSGridHeaderNode*> children;

    // Returns this node or its ancestor on the wanted level, or null if there is none.
    const DSGridHeaderNode* findNodeWithLevel(WORD wanted) const noexcept;
    RDGridGroup* getGroup(const RDGridObject& grid) const;
    // Returns what the header shows: the group's name as a text, which is empty for null. The grand total has
    // no value. Without a format, values have the default format of their type.
    ErrorNumber makeShownValue(const RDGridObject& grid, const RDFieldFormat* format,
                               CountedPtr<DSFieldDataValue>& value) const;
};

// The cell where a row and a column cross. Cheap to copy, and valid as long as its grid.
struct DSGridCell {
    const DSValueGrid* grid;
    const DSGridHeaderNode* row;
    const DSGridHeaderNode* column;

    // Whether no record belongs to the cell.
    bool isEmpty() const;
    // Returns a value in the layout of the summary field, or null. An empty cell has 0 for sums and counts.
    const void* getValueSlot(const RDFieldDefinition& summaryField) const;
};

// Headers have two orders. In stored order, the rows of a group come before the row of its total, and the
// grand total is last. In tree order, each total comes first. The same applies to columns. An OLAP grid has
// only the stored order.
class DSValueGrid : public Counted<DSValueGrid> {
public:
    static constexpr DWORD mostLines = 0xFFFF;

    virtual ~DSValueGrid();

    // Null if the object has been deleted.
    RDGridObject* gridObject() const noexcept;

    WORD getCount(GridAxis axis) const noexcept { return static_cast<WORD>(headers_[axis].size()); }
    WORD getRowCount() const noexcept { return getCount(GridAxis::rows); }
    WORD getColumnCount() const noexcept { return getCount(GridAxis::columns); }
    // Returns a header. With `asShown`, `index` is in the order shown, which is tree order if the grid's
    // style puts the totals of this axis first. Otherwise, it is in stored order.
    const DSGridHeaderNode& getHeader(GridAxis axis, WORD index, bool asShown = true) const;
    const DSGridHeaderNode& getRowHeader(WORD index, bool asShown = true) const {
        return getHeader(GridAxis::rows, index, asShown);
    }
    const DSGridHeaderNode& getColumnHeader(WORD index, bool asShown = true) const {
        return getHeader(GridAxis::columns, index, asShown);
    }
    // `row` and `column` are indexes in the order shown.
    DSGridCell getCell(WORD row, WORD column) const {
        return {this, &getRowHeader(row), &getColumnHeader(column)};
    }

    // For these functions, `row` and `column` are positions in stored order.
    virtual bool hasCell(WORD row, WORD column) const = 0;
    virtual const void* getValueSlot(WORD row, WORD column, const RDFieldDefinition& summaryField) const = 0;

protected:
    explicit DSValueGrid(RDGridObject& gridObject);
    // Sets the positions, parents and children of all headers, which must be in stored order.
    void rebuildTree();

    PerAxis<std::vector<DSGridHeaderNode>> headers_;

private:
    ObservedPtr<RDGridObject> gridObject_;
    PerAxis<std::vector<WORD>> treeOrder_;
};

}  // namespace varnock
