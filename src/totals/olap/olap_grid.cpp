/*
 * Builds a grid from the cells of an OLAP query. For each axis, `AxisBuilder` turns the positions
 * into headers and notes in `leaves` which line belongs to each position; `build` then puts the
 * cell values at those lines and links the headers to their parents. `headers_`, `texts_` and, for
 * rows, `rows_` grow together in `addHeader`, so one index serves for all of them.
 */
#include "totals/olap/olap_grid.h"

#include "model/grids/grid_limits.h"
#include "model/olap/olap_grid_object.h"
#include "rows/values/data_values.h"

namespace varnock {

// Makes the headers of one axis from its positions. A position is a row or column of cells, with a member of
// each dimension.
class DSOLAPGrid::AxisBuilder {
public:
    AxisBuilder(DSOLAPGrid& grid, const RDOlapGridObject& object, GridAxis axis,
                const OlapPositions& positions)
        : grid_(grid), axis_(axis), positions_(positions), showsCaptions_(object.getShowCaptions()) {
        for (WORD index = 0; index < positions.dimensions.size(); ++index) {
            const WORD first = object.getFirstEntryOfDimension(axis, index);
            dimensions_.push_back({*positions.dimensions[index], first,
                                   object.getEntryCountOfDimension(axis, index),
                                   object.getOlapGroup(axis, first)->level()});
        }
    }

    // Adds the headers of all positions. Returns the index of each position's innermost header in `leaves`.
    ErrorNumber build(std::vector<WORD>& leaves) {
        for (DWORD position = 0; position < positions_.count; ++position) {
            const std::span<const OlapMemberIndex> members = positions_.at(position);
            // Dimensions further out than the changed one keep their headers. For 2004/East,
            // 2004/West, 2005/East, the second position adds just West, but the third adds 2005
            // and East again.
            for (std::size_t index = findChangedDimension(position); index < members.size(); ++index) {
                addMember(dimensions_[index], members[index], index + 1 < members.size());
                if (index + 1 < members.size()) dimensions_[index + 1].lastOfLevel.clear();
            }
            if (grid_.headers_[axis_].size() > maxGridLines) return tooManyGridLines();
            // The innermost member is added last and for every position, so the last header is the
            // leaf. Even a repeated position gets a line of its own.
            leaves.push_back(grid_.getCount(axis_) - 1);
        }
        return errors::none;
    }

private:
    // Ties the levels of a dimension to entries of the grid object. With `firstEntry` 3,
    // `firstLevel` 1 and `entryCount` 2, levels 1 and 2 use the entries 3 and 4.
    struct Dimension {
        const OlapDimension& ofCube;
        WORD firstEntry;
        WORD entryCount;
        LONG firstLevel;
        // The member that was added last and its ancestors, by level. Cleared when a dimension further out
        // changes its member.
        std::vector<std::optional<OlapMemberIndex>> lastOfLevel{};
    };

    const CString& textOf(const Dimension& dimension, OlapMemberIndex index) const {
        const OlapMember& member = dimension.ofCube.member(index);
        return showsCaptions_ ? member.caption : member.uniqueName;
    }

    bool shareHeader(const Dimension& dimension, OlapMemberIndex a, OlapMemberIndex b) const {
        const CString& text = textOf(dimension, a);
        // Different members with the same parent and text share one header, but members without a
        // text stay apart.
        return dimension.ofCube.member(a).parent == dimension.ofCube.member(b).parent && !text.empty() &&
               text == textOf(dimension, b);
    }

    // Returns the outermost dimension whose header differs from that of the previous position, or otherwise
    // the innermost dimension.
    std::size_t findChangedDimension(DWORD position) const {
        std::size_t index = 0;
        for (; position > 0 && index + 1 < dimensions_.size(); ++index) {
            const OlapMemberIndex before = positions_.at(position - 1)[index];
            const OlapMemberIndex now = positions_.at(position)[index];
            if (now != before && !shareHeader(dimensions_[index], before, now)) break;
        }
        return index;
    }

    // Adds headers for those of the member's ancestors that have none yet, and then for the member.
    void addMember(Dimension& dimension, OlapMemberIndex member, bool isNonLeaf) {
        const LONG ownLevel = dimension.ofCube.member(member).level;
        // Growing adds levels without a member, and shrinking forgets members on levels deeper
        // than this one.
        dimension.lastOfLevel.resize(static_cast<std::size_t>(ownLevel) + 1);
        // The grid object has entries only for the levels from `firstLevel` to `lastLevel`. Members of other
        // levels use the nearest entry.
        const LONG lastLevel = dimension.firstLevel + dimension.entryCount - 1;
        for (LONG level = std::clamp(dimension.firstLevel, 1, ownLevel); level <= ownLevel; ++level) {
            const OlapMemberIndex shown = *dimension.ofCube.findAncestor(member, level);
            // Compares the ancestor with the previous one and stores it in the same step. This
            // must come before the `continue`, so that skipped levels are remembered too.
            const bool isKnown =
                std::exchange(dimension.lastOfLevel[static_cast<std::size_t>(level)], shown) == shown;
            // With entries for levels 2 and 3, a member of level 4 gets a header for its ancestor
            // of level 2, unless that is known. The ancestor of level 3 is skipped, because the
            // member itself takes the last entry: 4 is limited to 3, and 3 - 2 gives step 1.
            if (level < ownLevel && (isKnown || level >= lastLevel)) continue;
            const LONG step = std::clamp(level, dimension.firstLevel, lastLevel) - dimension.firstLevel;
            grid_.addHeader(axis_, static_cast<WORD>(dimension.firstEntry + step),
                            isNonLeaf || level < ownLevel, textOf(dimension, shown),
                            {dimension.ofCube.member(shown).uniqueName});
        }
    }

    DSOLAPGrid& grid_;
    GridAxis axis_;
    const OlapPositions& positions_;
    bool showsCaptions_;
    std::vector<Dimension> dimensions_;
};

DSOLAPGrid::DSOLAPGrid(RDOlapGridObject& object) : DSValueGrid(object) {}

ErrorNumber DSOLAPGrid::build(RDOlapGridObject& object, const OlapCellSet& cells,
                              CountedPtr<DSOLAPGrid>& grid) {
    CountedPtr<DSOLAPGrid> made(new DSOLAPGrid(object));
    PerAxis<std::vector<WORD>> leaves;
    for (const GridAxis axis : gridAxes) {
        const std::size_t dimensions = cells.axes[axis].dimensions.size();
        if (dimensions == 0 || dimensions != object.getDimensionCount(axis))
            return setError(errors::notSupported);
        if (ErrorNumber error = AxisBuilder(*made, object, axis, cells.axes[axis]).build(leaves[axis]))
            return error;
    }
    // `leaves` rises with the position, so cells that arrive in column order within a row stay
    // sorted, as the binary search in `findValue` needs. Rows that aren't leaves get no cells.
    for (const auto& [position, value] : cells.cells)
        made->rows_[leaves.rows[position.rows]].push_back({leaves.columns[position.columns], value});
    made->linkHeaders(true);
    grid = std::move(made);
    return errors::none;
}

void DSOLAPGrid::addHeader(GridAxis axis, WORD level, bool isNonLeaf, const CString& shown,
                           MemberTexts texts) {
    DSGridHeaderNode& header = headers_[axis].emplace_back();
    header.axis = axis;
    header.level = level;
    header.position = static_cast<WORD>(headers_[axis].size() - 1);
    header.isNonLeaf = isNonLeaf;
    header.groupValue = DSCachedDataValue::create(gridObject()->getEntry(axis, level)->getHeaderField(),
                                                  ValueType::string, shown.c_str());
    texts_[axis].push_back(std::move(texts));
    if (axis == GridAxis::rows) rows_.emplace_back();
}

void DSOLAPGrid::linkHeaders(bool parentsFirst) {
    for (const GridAxis axis : gridAxes) {
        std::vector<DSGridHeaderNode>& headers = headers_[axis];
        const DSGridHeaderNode* above = nullptr;
        for (std::size_t step = 0; step < headers.size(); ++step) {
            // With `parentsFirst`, levels 0, 1, 1, 0 link both 1s to the first 0, and the last 0
            // climbs up to null. Otherwise the walk starts at the end, for headers that come after
            // their children.
            DSGridHeaderNode& header = headers[parentsFirst ? step : headers.size() - 1 - step];
            while (above && above->level >= header.level) above = above->parent;
            // The pointers lead into `headers`, so no header may be added after linking: the
            // vector could move its elements.
            header.parent = std::exchange(above, &header);
        }
    }
}

const double* DSOLAPGrid::findValue(WORD row, WORD column) const {
    // The search stops at the first column that isn't smaller, so the column must still be
    // compared. Without a cell there, the result is null.
    const auto found = std::ranges::lower_bound(rows_[row], column, {}, &Cell::column);
    return found != rows_[row].end() && found->column == column ? &found->value : nullptr;
}

}  // namespace varnock
