// The totaller of a cross-tab, which makes its grid from the records of one group of the report.
#pragma once

#include <deque>
#include <map>
#include <unordered_map>

#include "totals/cross_tabs/cross_tab_grid.h"
#include "totals/tree/group_finder.h"
#include "totals/tree/totaller_info.h"

namespace varnock {

// Totals the records of one group for a cross-tab. Adds each record only to the cell of its innermost row and
// column; `buildGrid` computes all totals from these cells.
class DSCrossTabTotaller {
public:
    // `info` must outlive the totaller.
    explicit DSCrossTabTotaller(const DSCrossTabTotallerInfo& info);
    DSCrossTabTotaller(const DSCrossTabTotaller&) = delete;
    DSCrossTabTotaller& operator=(const DSCrossTabTotaller&) = delete;

    ErrorNumber addRecord(DSRecordValueBuffer& record);
    // Adds the records of another group from a totaller of the same cross-tab. That totaller can't be used
    // again.
    void addAll(DSCrossTabTotaller& other);
    // Makes the grid. Must be called only once, after the last record. Returns no grid if the cross-tab has
    // been deleted. Fails if there are too many rows or columns.
    ErrorNumber buildGrid(CountedPtr<DSCrossTabGrid>& grid);

private:
    // A row or column.
    struct Line : GroupNode {
        std::vector<Line*> children;
        // The line of another totaller to which this line has been added.
        Line* takenAs = nullptr;
        // The result of the group's name formula.
        std::optional<CString> name;
        bool isOthersGroup = false;
        // The position among the headers, once these have been made.
        WORD position = 0;
        // The cells of a row, by the positions of their columns.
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
        // The first line is the grand total.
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
    // Finds or adds a line. Sets `needsName` if the line is new, or if its key now has another spelling of
    // the text, such as "Anna" instead of "anna" (see `GroupKeys::rename`).
    static Line& findLineBelow(Line& parent, const GroupKeyView& key, Level& level, Axis& axis,
                               bool& needsName);
    static Line& addLine(Axis& axis, Line& parent, const GroupKeyView& key);
    DSSummaryValues& findCell(const Crossing& crossing);
    // Adds the headers of all lines below `line`, and then the header of `line` itself.
    void addHeaders(GridAxis axis, Line& line, WORD level, std::vector<DSGridHeaderNode>& headers,
                    std::vector<Line*>& lines);
    void totalCells();
    void totalRows(Line& row);
    void addCells(Line& row, const Line& other);
    // Sorts the rows below `parent` by their totals, and keeps the top or bottom ones.
    void applyGroupOptions(Line& parent, WORD level, WORD totalColumn);

    const DSCrossTabTotallerInfo& info_;
    PerAxis<Axis> axes_;
    // The cells of innermost rows and columns, in the order in which they were added, so that totals are
    // always rounded in the same way.
    std::deque<std::pair<Crossing, DSSummaryValues>> innermostCells_;
    std::unordered_map<Crossing, DSSummaryValues*, CrossingHash> cellsByCrossing_;
};

}  // namespace varnock
