/*
 * Totals records in the cells where an innermost row meets an innermost column, and computes all
 * outer totals only when the grid is built. `addRecord` finds or adds one line on each axis and
 * then the cell where they cross, and `addAll` merges the cells of another totaller in the same
 * way. `buildGrid` puts the lines in order, totals columns and then rows, applies sorting and
 * limits to the rows, and moves the values into the grid. This empties the cells, so it must come
 * after all records.
 */
#include "totals/cross_tabs/cross_tab_totaller.h"

#include "model/grids/cross_tab_object.h"
#include "model/grids/grid_limits.h"
#include "rows/buffers/record_value_buffer.h"
#include "totals/tree/group_ranking.h"

namespace varnock {

DSCrossTabTotaller::DSCrossTabTotaller(const DSCrossTabTotallerInfo& info) : info_(info) {
    for (const GridAxis axis : gridAxes) {
        // Levels are kept in the order of the groups, because `addHeaders` and `takeLine` find a
        // level by its depth.
        for (const DSGroupSubtotalInfo& group : info.groups[axis])
            axes_[axis].levels.emplace_back(group, info.texts);
    }
}

// --- Records

ErrorNumber DSCrossTabTotaller::addRecord(DSRecordValueBuffer& record) {
    // Both axes are asked before any line is added, so a discarded record leaves no empty row or
    // column behind. It is reported as success.
    for (const GridAxis axis : gridAxes) {
        for (const DSGroupSubtotalInfo& group : info_.groups[axis]) {
            bool discards = false;
            const ErrorNumber error = group.discardsRecord(record, discards);
            if (error || discards) return error;
        }
    }
    Crossing crossing;
    if (ErrorNumber error = findLine(axes_.rows, record, crossing.first)) return error;
    if (ErrorNumber error = findLine(axes_.columns, record, crossing.second)) return error;
    DSSummaryValues& cell = findCell(crossing);
    for (WORD i = 0; i < cell.size(); ++i) {
        if (ErrorNumber error = cell.addValue(i, record)) return error;
    }
    return errors::none;
}

void DSCrossTabTotaller::addAll(DSCrossTabTotaller& other) {
    // Only innermost cells are merged, since outer totals don't exist yet. The lines of `other`
    // remember their counterparts here, so it must not be added to a second totaller afterwards.
    for (const auto& [crossing, values] : other.innermostCells_) {
        findCell({&takeLine(axes_.rows, *crossing.first), &takeLine(axes_.columns, *crossing.second)})
            .mergeSet(values);
    }
}

DSSummaryValues& DSCrossTabTotaller::findCell(const Crossing& crossing) {
    // The index points into `innermostCells_`, whose elements must therefore stay where they are
    // while it grows.
    DSSummaryValues*& cell = cellsByCrossing_[crossing];
    if (!cell) cell = &innermostCells_.emplace_back(crossing, info_.summaries.get()).second;
    return *cell;
}

ErrorNumber DSCrossTabTotaller::findLine(Axis& axis, DSRecordValueBuffer& record, Line*& line) {
    // The first line is the total. On an axis without groups, it is also the innermost line.
    line = &axis.lines.front();
    for (Level& level : axis.levels) {
        GroupKeyView key;
        if (ErrorNumber error = level.keys.read(record, key)) return error;
        bool needsName = false;
        line = &findLineBelow(*line, key, level, axis, needsName);
        // Only a line that still needs a name is checked against the limit and named, so the name
        // formula isn't read for each record.
        if (!needsName) continue;
        if (axis.lines.size() > DSValueGrid::maxLines) return tooManyGridLines();
        if (level.info.options.useGroupNameFormula()) {
            if (ErrorNumber error = getGroupNameText(record, level.info.options, line->name.emplace()))
                return error;
        }
    }
    return errors::none;
}

DSCrossTabTotaller::Line& DSCrossTabTotaller::takeLine(Axis& axis, Line& other) {
    if (!other.parent) return axis.lines.front();
    // Each line of the other axis is translated once, however many cells it has.
    if (other.takenAs) return *other.takenAs;
    Line& parent = takeLine(axis, static_cast<Line&>(*other.parent));
    // Counts the lines above the parent to find the level of the new line: 0 if the parent is the
    // total, 1 if it is a group directly below the total.
    std::size_t depth = 0;
    for (const GroupNode* outer = parent.parent; outer; outer = outer->parent) ++depth;
    Level& level = axis.levels[depth];
    // If groups are in the order of the records, adds a new line in any case, because the report doesn't
    // merge equal groups in this order either.
    bool needsName = level.info.usesRecordOrder();
    Line& line = needsName ? addLine(axis, parent, other.key())
                           : findLineBelow(parent, other.key(), level, axis, needsName);
    if (needsName) line.name = other.name;
    other.takenAs = &line;
    return line;
}

DSCrossTabTotaller::Line& DSCrossTabTotaller::findLineBelow(Line& parent, const GroupKeyView& key,
                                                            Level& level, Axis& axis, bool& needsName) {
    const std::size_t linesBefore = axis.lines.size();
    Line* line = nullptr;
    // Sorted groups are found by key, wherever they occurred before. In record order, only the
    // parent's last line can continue, so the keys A, A, B, A make three lines.
    if (!level.info.usesRecordOrder()) {
        line = &static_cast<Line&>(level.finder.findOrAdd(
            parent, key, needsName, [&]() -> Line& { return axis.lines.emplace_back(); }));
    } else if (parent.children.empty() || !level.keys.continues(*parent.children.back(), key, needsName)) {
        line = &addLine(axis, parent, key);
    } else {
        line = parent.children.back();
    }
    // `continues` can also ask for a name, so its answer is kept even if no line was added.
    needsName = needsName || axis.lines.size() != linesBefore;
    return *line;
}

// Links the line to its parent at once, which fixes its place. Lines made by the finder are linked
// only in `buildGrid`, when their order is known.
DSCrossTabTotaller::Line& DSCrossTabTotaller::addLine(Axis& axis, Line& parent, const GroupKeyView& key) {
    Line& line = *parent.children.emplace_back(&axis.lines.emplace_back());
    line.parent = &parent;
    line.setKey(key);
    return line;
}

// --- The grid

ErrorNumber DSCrossTabTotaller::buildGrid(CountedPtr<DSCrossTabGrid>& grid) {
    grid.reset();
    if (!info_.crossTabObject()) return errors::none;
    for (const GridAxis axis : gridAxes) {
        // Checked again, because `addAll` adds lines without a check.
        if (axes_[axis].lines.size() > DSValueGrid::maxLines) return tooManyGridLines();
        for (Level& level : axes_[axis].levels) {
            // Fills the lists of children in sorted order. The steps below reach lines only
            // through these lists.
            for (GroupNode* line : level.finder.takeInOrder())
                static_cast<Line*>(line->parent)->children.push_back(static_cast<Line*>(line));
        }
    }
    PerAxis<std::vector<DSGridHeaderNode>> headers;
    PerAxis<std::vector<Line*>> lines;
    Line& totalRow = axes_.rows.lines.front();
    Line& totalColumn = axes_.columns.lines.front();
    // The order of these steps matters. Columns get their positions first, because `totalCells`
    // files values under them. Rows must be totalled before `applyGroupOptions` ranks them. Row
    // headers come last, because ranking reorders and drops rows.
    addHeaders(GridAxis::columns, totalColumn, 0, headers.columns, lines.columns);
    totalCells();
    totalRows(totalRow);
    applyGroupOptions(totalRow, 1, totalColumn.position);
    addHeaders(GridAxis::rows, totalRow, 0, headers.rows, lines.rows);

    std::vector<DSCrossTabGrid::Row> rows;
    for (Line* line : lines.rows) {
        DSCrossTabGrid::Row& row = rows.emplace_back();
        row.reserve(line->cells.size());
        // Takes the cells out of the line, so their memory is freed row by row. They must come in
        // ascending order of columns, because the grid searches them by halves.
        for (auto& [column, values] : std::exchange(line->cells, {})) {
            if (ErrorNumber error = values.freeze()) return error;
            row.push_back({column, std::move(values)});
        }
    }
    grid = new DSCrossTabGrid(*info_.crossTabObject(), *info_.summaries, std::move(headers), std::move(rows));
    // Needs the totals of rows and columns, and must run before anyone reads the grid.
    grid->computePercentages();
    return errors::none;
}

void DSCrossTabTotaller::addHeaders(GridAxis axis, Line& line, WORD level,
                                    std::vector<DSGridHeaderNode>& headers, std::vector<Line*>& lines) {
    // Children come first, so a total follows its parts: two groups get positions 0 and 1, and
    // their total gets 2. `computePercentages` depends on this order.
    for (Line* child : line.children) addHeaders(axis, *child, level + 1, headers, lines);
    line.position = static_cast<WORD>(lines.size());
    lines.push_back(&line);
    DSGridHeaderNode& header = headers.emplace_back();
    header.level = level;
    header.isOthersGroup = line.isOthersGroup;
    // The total and the "others" row stand for no single value, so they get neither value nor
    // name.
    if (level == 0 || line.isOthersGroup) return;

    const Level& group = axes_[axis].levels[level - 1u];
    const RDGroupOptions& options = group.info.options;
    if (line.value.get()) {
        header.groupValue =
            DSCachedDataValue::create(options.conditionField(), group.keys.valueType(), line.value.get());
    }
    if (options.sortDirection() == QVSortDirection::specifiedOrder) {
        const double code = line.code * 100.0;
        // In specified order, the header's main value is the number of the specified group, stored
        // times 100, so code 3 becomes 300. The group's own value moves to second place. A line
        // without a code gets no number.
        header.secondValue = std::move(header.groupValue);
        if (line.code != GroupKeyView::noCode) {
            header.groupValue = DSCachedDataValue::create(group.info.groupField(), ValueType::number, &code);
        }
    }
    if (line.name)
        header.nameValue =
            DSCachedDataValue::create(options.groupNameField(), ValueType::string, line.name->c_str());
}

void DSCrossTabTotaller::totalCells() {
    // Dropped first, because its pointers would dangle once the cells are removed below.
    cellsByCrossing_ = {};
    for (; !innermostCells_.empty(); innermostCells_.pop_front()) {
        auto& [crossing, values] = innermostCells_.front();
        const auto [row, column] = crossing;
        // Adds the cell to each outer column of the same row. With no outer column, the loop does
        // nothing.
        for (const GroupNode* outer = column->parent; outer; outer = outer->parent) {
            const WORD position = static_cast<const Line*>(outer)->position;
            row->cells.try_emplace(position, info_.summaries.get()).first->second.mergeSet(values);
        }
        // Moved only after the merges above, which still read the values.
        row->cells.emplace(column->position, std::move(values));
    }
}

void DSCrossTabTotaller::totalRows(Line& row) {
    for (Line* child : row.children) {
        // The child must be complete before it is added, so that the parent gets the totals of all
        // levels below it.
        totalRows(*child);
        addCells(row, *child);
    }
}

void DSCrossTabTotaller::addCells(Line& row, const Line& other) {
    for (const auto& [column, values] : other.cells) {
        row.cells.try_emplace(column, info_.summaries.get()).first->second.mergeSet(values);
    }
}

// Sorts the rows below `parent` by their totals, and drops those beyond the limit or merges them into a row
// of "others", which has no rows below it. All rows still count in the totals.
void DSCrossTabTotaller::applyGroupOptions(Line& parent, WORD level, WORD totalColumn) {
    std::vector<Line*>& rows = parent.children;
    if (rows.empty()) return;
    const DSGroupSubtotalInfo& group = info_.groups.rows[level - 1u];
    if (!group.sortKeys.empty()) {
        std::vector<const DSSummaryValues*> totals;
        // Each row has a cell in the total column, because `totalCells` adds every crossing to all
        // its outer columns. `at` relies on this.
        for (const Line* row : rows) totals.push_back(&row->cells.at(totalColumn));
        const GroupRanking ranking(totals, group.sortKeys);
        std::size_t kept = ranking.countKept(group.options);
        ranking.sort(rows);
        if (kept < rows.size() && !group.options.discardOtherGroups()) {
            // The first row beyond the limit becomes the "others" row. With five rows and two
            // kept, the third takes in the fourth and fifth, and three rows remain.
            Line& others = *rows[kept++];
            others.isOthersGroup = true;
            others.children.clear();
            for (std::size_t i = kept; i < rows.size(); ++i) addCells(others, *rows[i]);
        }
        rows.resize(kept);
    }
    // Runs after the cut, so dropped rows aren't ranked, and also if this level has no sort keys,
    // because an inner level may have some.
    for (Line* row : rows) applyGroupOptions(*row, level + 1, totalColumn);
}

}  // namespace varnock
