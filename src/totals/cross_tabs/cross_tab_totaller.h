// Takes the records of one group of the report, and makes the grid of one cross-tab of them.
#pragma once

#include <deque>
#include <map>
#include <unordered_map>

#include "totals/cross_tabs/cross_tab_grid.h"
#include "totals/tree/group_finder.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

// A record is totalled only in the cell of its innermost row and column; all totals are merged from those.
class DSCrossTabTotaller {
public:
    // `info` must outlive the totaller.
    explicit DSCrossTabTotaller(const DSCrossTabTotallerInfo& info);
    DSCrossTabTotaller(const DSCrossTabTotaller&) = delete;
    DSCrossTabTotaller& operator=(const DSCrossTabTotaller&) = delete;

    ErrorNumber addRecord(DSRecordValueBuffer& record);
    // Once, of the same cross-tab for the records of another group.
    void addAll(DSCrossTabTotaller& other);
    // Once, after the last record. No grid when the cross-tab has been deleted; an error for too many rows or
    // columns.
    ErrorNumber buildGrid(CountedPtr<DSCrossTabGrid>& grid);

private:
    // A row or column.
    struct Line : GroupNode {
        std::vector<Line*> children;
        // The line that another totaller has added this one to.
        Line* takenAs = nullptr;
        // What the group's name formula answered.
        std::optional<CString> name;
        bool isOthersGroup = false;
        // Of a column, once all are known.
        WORD position = 0;
        // Of a row, by the positions of their columns.
        std::map<WORD, DSSummaryValues> cells;
    };
    struct Level {
        Level(const DSGroupSubtotalInfo& group, TextOrder texts)
            : info(group), keys(group, texts), finder(keys) {}

        const DSGroupSubtotalInfo& info;
        GroupKeys keys;
        GroupFinder finder;
    };
    struct Axis {
        std::deque<Level> levels;
        // The first is the grand total.
        std::deque<Line> lines = std::deque<Line>(1);
    };
    using Crossing = std::pair<Line*, Line*>;
    struct CrossingHash {
        std::size_t operator()(const Crossing& crossing) const noexcept {
            return std::hash<Line*>()(crossing.first) * 31 + std::hash<Line*>()(crossing.second);
        }
    };

    ErrorNumber findLine(Axis& axis, DSRecordValueBuffer& record, Line*& line);
    static Line& takeLine(Axis& axis, Line& other);
    // `needsName`: it is new, or another text stands for its values from now on.
    static Line& findLineBelow(Line& parent, const GroupKeyView& key, Level& level, Axis& axis,
                               bool& needsName);
    static Line& addLine(Axis& axis, Line& parent, const GroupKeyView& key);
    DSSummaryValues& findCell(const Crossing& crossing);
    // In stored order.
    void addHeaders(GridAxis axis, Line& line, WORD level, std::vector<DSGridHeaderNode>& headers,
                    std::vector<Line*>& lines);
    void totalCells();
    void totalRows(Line& row);
    void addCells(Line& row, const Line& other);
    // Sorts the rows below this one by their totals, and keeps the top or bottom ones.
    void applyGroupOptions(Line& parent, WORD level, WORD totalColumn);

    const DSCrossTabTotallerInfo& info_;
    PerAxis<Axis> axes_;
    // In the order in which they came, so that sums don't depend on addresses.
    std::deque<std::pair<Crossing, DSSummaryValues>> innermostCells_;
    std::unordered_map<Crossing, DSSummaryValues*, CrossingHash> cellsByCrossing_;
};

}  // namespace varnock
