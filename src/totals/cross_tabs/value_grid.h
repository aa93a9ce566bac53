// What a cross-tab or OLAP grid shows for one group of the report: headers of rows and columns, and cells.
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
    // 0 the grand total of a cross-tab, then its groups from the outermost on; in an OLAP grid the entry's
    // number.
    WORD level = 0;
    // In stored order.
    WORD position = 0;
    // The group of all that lies beyond the top or bottom ones; it has none of the values below.
    bool isOthersGroup = false;
    // In an OLAP grid, a member that has no row or column of its own.
    bool isNonLeaf = false;
    // Of the condition field; in a specified order the number of the group, and in `secondValue` that of the
    // condition field for records outside the specified groups. None for null.
    CountedPtr<DSFieldDataValue> groupValue;
    CountedPtr<DSFieldDataValue> secondValue;
    // What the group's name formula answered.
    CountedPtr<DSFieldDataValue> nameValue;
    // None on the outermost level: the grand total of a cross-tab is nobody's parent.
    const DSGridHeaderNode* parent = nullptr;
    // In stored order; those of the grand total are the outermost groups.
    std::vector<const DSGridHeaderNode*> children;

    // This node or the one above it that has the level; none when there is none.
    const DSGridHeaderNode* findNodeWithLevel(WORD wanted) const noexcept;
    RDGridGroup* getGroup(const RDGridObject& grid) const;
    // What the header shows: the group's name as a text, which is empty for null; none for the grand
    // total. Without a format, values get the default one of their type.
    ErrorNumber makeShownValue(const RDGridObject& grid, const RDFieldFormat* format,
                               CountedPtr<DSFieldDataValue>& value) const;
};

// Where a row and a column cross; a small value, valid as long as its grid.
struct DSGridCell {
    const DSValueGrid* grid;
    const DSGridHeaderNode* row;
    const DSGridHeaderNode* column;

    // No record fell here.
    bool isEmpty() const;
    // In the layout of the summary field; none for no value. An empty cell has 0 for sums and counts.
    const void* getValueSlot(const RDFieldDefinition& summaryField) const;
};

// In stored order the rows of a group come before the row of its total, and the grand total is the last; in
// tree order each total comes first. Columns likewise. An OLAP grid has only its stored order.
class DSValueGrid : public Counted<DSValueGrid> {
public:
    static constexpr DWORD mostLines = 0xFFFF;

    virtual ~DSValueGrid();

    // None once it has been deleted.
    RDGridObject* gridObject() const noexcept;

    WORD getCount(GridAxis axis) const noexcept { return static_cast<WORD>(headers_[axis].size()); }
    WORD getRowCount() const noexcept { return getCount(GridAxis::rows); }
    WORD getColumnCount() const noexcept { return getCount(GridAxis::columns); }
    // `asShown`: in tree order where the grid's style puts the totals of that axis first.
    const DSGridHeaderNode& getHeader(GridAxis axis, WORD index, bool asShown = true) const;
    const DSGridHeaderNode& getRowHeader(WORD index, bool asShown = true) const {
        return getHeader(GridAxis::rows, index, asShown);
    }
    const DSGridHeaderNode& getColumnHeader(WORD index, bool asShown = true) const {
        return getHeader(GridAxis::columns, index, asShown);
    }
    // By the indexes as shown.
    DSGridCell getCell(WORD row, WORD column) const {
        return {this, &getRowHeader(row), &getColumnHeader(column)};
    }

    // By the positions in stored order.
    virtual bool hasCell(WORD row, WORD column) const = 0;
    virtual const void* getValueSlot(WORD row, WORD column, const RDFieldDefinition& summaryField) const = 0;

protected:
    explicit DSValueGrid(RDGridObject& gridObject);
    // Once the headers of both axes stand in stored order: gives them their positions and relatives.
    void rebuildTree();

    PerAxis<std::vector<DSGridHeaderNode>> headers_;

private:
    ObservedPtr<RDGridObject> gridObject_;
    PerAxis<std::vector<WORD>> treeOrder_;
};

}  // namespace varnock
