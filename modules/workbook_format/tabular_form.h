// The parts of a report that a tabular sheet shows: the details below one row of headings.
#pragma once

#include "kit/table_design.h"

namespace varnock::kit {

class TabularForm {
public:
    // For a sheet that shows everything.
    TabularForm() = default;
    // Makes the design a plain table, whose columns a spreadsheet can add up and filter. Assigns cells to
    // columns like all exports of tables, and removes everything else above or between the rows, such as
    // titles and subreports.
    explicit TabularForm(TableDesign& design);

    // Whether the area is part of the table: the details or, if none are shown, the group area with the most
    // values. Without such an area, the table consists of the cross-tabs and subreports, wherever they are.
    bool isTable(const ExportAreaRecord& area) const {
        return area.code == exportDetails || &area == groups_ || hasOnlyBlocks_;
    }
    bool hasHeadings(const ExportAreaRecord& area) const { return &area == headingArea_; }
    bool hasHeadings(const ExportSectionRecord& section) const { return &section == headingSection_; }
    // Returns the lines of a heading from top to bottom; null if it has only one.
    const ObjectRow* linesOf(const ExportObjectRecord& heading) const {
        const auto found = linesOf_.find(&heading);
        return found == linesOf_.end() ? nullptr : &found->second;
    }

private:
    void prepareTable(TableDesign& design);
    // Returns the row that becomes the table. This is `fullest` or, if the group's header has fields and its
    // footer only totals, the header's row with the totals added. The footer can't take the header's fields
    // instead, because they could show another record's values there.
    TableDesign::Row& takeTotalsToHeader(TableDesign& design, TableDesign::Row& fullest);
    // Adds the names of the groups around the row's values, which are usually in headers.
    void addNames(const TableDesign& design, ObjectRow& row) const;
    // Removes everything but the table and its possible headings.
    void clearOthers(TableDesign& design) const;
    void keepHeadings(TableDesign& design);

    const ExportAreaRecord* groups_ = nullptr;
    bool hasOnlyBlocks_ = false;
    const ExportAreaRecord* headingArea_ = nullptr;
    const ExportSectionRecord* headingSection_ = nullptr;
    std::unordered_map<const ExportObjectRecord*, ObjectRow> linesOf_;
};

}  // namespace varnock::kit
