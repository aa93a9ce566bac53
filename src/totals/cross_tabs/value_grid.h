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
    // In a cross-tab, 0 for the grand total, 1 for the outermost group, and so on. In an OLAP grid, an index
    // for `RDGridObject::getEntry`.
    WORD level = 0;
    // The header's index in stored order (see `DSValueGrid`).
    WORD position = 0;
    // Whether this is the group of "others": all records outside the top or bottom groups. If so, the header
    // has no values.
    bool isOthersGroup = false;
    // Whether this header of an OLAP grid has no cells of its own, but only headers below it.
    bool isNonLeaf = false;
    // The value of the condition field or, in an OLAP grid, the member's text. If the report specifies the
    // groups by conditions, `groupValue` is the group's code (see `groupCode`), and `secondValue` is the
    // condition field's value for records outside the specified groups.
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
    // Returns the text that the header shows: the name of its group. The grand total has none. If `format` is
    // null, values have the default format of their type.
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
    // Returns the cell's value for this field, stored in the field's type, or null. In an empty cell of a
    // cross-tab, sums, counts and percentages are 0.
    const void* getValueSlot(const RDFieldDefinition& summaryField) const;
};

// The headers and cells of a grid. Headers have two orders. In stored order, the rows of a group come before
// the row of its total, and the grand total is last. In tree order, each total comes first. Columns have the
// same two orders. An OLAP grid has only the stored order.
class DSValueGrid : public Counted<DSValueGrid> {
public:
    static constexpr DWORD maxLines = 0xFFFF;

    virtual ~DSValueGrid();

    // Null if the object has been deleted.
    RDGridObject* gridObject() const noexcept;

    WORD getCount(GridAxis axis) const noexcept { return static_cast<WORD>(headers_[axis].size()); }
    WORD getRowCount() const noexcept { return getCount(GridAxis::rows); }
    WORD getColumnCount() const noexcept { return getCount(GridAxis::columns); }
    // Returns a header. `index` counts the headers as they are shown or, if `asShown` is false, as they are
    // stored. The two orders differ only if the grid's style puts the totals of this axis first.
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
