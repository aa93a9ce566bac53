// What a tabular sheet keeps of a report: the details below one row of headings.
#pragma once

#include "kit/table_design.h"

namespace varnock::kit {

class TabularForm {
public:
    // Of a sheet that keeps all.
    TabularForm() = default;
    // Places the cells as in other tables, and takes out what else stands above or between them, such as
    // titles and subreports: that doesn't belong into columns that are added up or filtered.
    explicit TabularForm(TableDesign& design);

    // Where there are no details to see, the values of the innermost groups are the table, and without these
    // the cross-tabs and subreports, wherever they stand.
    bool isTable(const ExportAreaRecord& area) const {
        return area.code == exportDetails || &area == groups_ || hasOnlyBlocks_;
    }
    bool hasHeadings(const ExportAreaRecord& area) const { return &area == headingArea_; }
    bool hasHeadings(const ExportSectionRecord& section) const { return &section == headingSection_; }
    // From top to bottom, where the heading has several; else null.
    const ObjectRow* linesOf(const ExportObjectRecord& heading) const {
        const auto found = linesOf_.find(&heading);
        return found == linesOf_.end() ? nullptr : &found->second;
    }

private:
    void prepareTable(TableDesign& design);
    // What a group's header tells of its records, such as the name of a customer, is right only there, and
    // totals are known there already. So they go there, unless the footer has other values, too.
    TableDesign::Row& takeTotalsToHeader(TableDesign& design, TableDesign::Row& fullest);
    // Those of the groups around the row's values, which usually stand in headers.
    void addNames(const TableDesign& design, ObjectRow& row) const;
    // Leaves the table, and what may be its headings.
    void clearOthers(TableDesign& design) const;
    void keepHeadings(TableDesign& design);

    const ExportAreaRecord* groups_ = nullptr;
    bool hasOnlyBlocks_ = false;
    const ExportAreaRecord* headingArea_ = nullptr;
    const ExportSectionRecord* headingSection_ = nullptr;
    std::unordered_map<const ExportObjectRecord*, ObjectRow> linesOf_;
};

}  // namespace varnock::kit
