// The sections of a report as rows of cells. All rows share the same columns, which are those that paper
// shows.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "export/protocol/report_records.h"
#include "platform/text/list_names.h"

namespace varnock::kit {

using ObjectRow = std::vector<const ExportObjectRecord*>;

// Returns the field of a field object; none for other objects.
const ExportDescriptorRecord* fieldOf(const ExportObjectRecord& object);
// Whether the object is a subreport that is shown in place, and not only a link.
bool isListInPlace(const ExportObjectRecord& object);
// Whether the object is read as a title, a label or the name of a column, and not as a value. Text fields in
// page headers, page footers and report headers count as words, because formulas make titles there. Above a
// group, a text field is rather the group's name.
bool isWord(const ExportObjectRecord& object, const ExportAreaRecord& area);
bool isAlignedRight(const ExportObjectRecord& object);

class TableDesign {
public:
    struct Row {
        ObjectRow objects;                 // from left to right
        std::vector<std::size_t> columns;  // the column of each object
    };
    struct Section {
        const ExportAreaRecord* area;
        const ExportSectionRecord* record;
        std::vector<Row> rows;  // of fields and texts
        ObjectRow blocks;       // grids and subreports, from top to bottom
        // Cells that reserve columns for the rows of subreports, if these are beside other cells.
        std::vector<std::unique_ptr<const ExportObjectRecord>> columnsOfLists;

        // Returns the column in which the rows of a subreport begin.
        std::size_t firstColumnOf(const ExportObjectRecord& list) const;
    };
    // Whether the details of a record are one row of the table, or one row for each of their lines on paper.
    enum class Details { areOneRow, haveLines };

    explicit TableDesign(const ExportReportRecord& report, Details details = Details::areOneRow);

    // Returns the sections that may be shown. Callers remove objects that don't belong in the table before
    // `placeCells`.
    std::vector<Section>& sections() noexcept { return sections_; }
    const std::vector<Section>& sections() const noexcept { return sections_; }

    // Finds the texts that are headings of columns. `isName` knows them even if other objects are removed
    // afterwards.
    void findNames();
    // Assigns columns to the cells of all rows. The fullest row of details determines the first columns.
    // Between these, adds columns for values that fit in none of them or have their own heading, and for
    // labels without room beside the values of their row. Other words without room come after all columns.
    void placeCells();
    // Returns the objects that gave the columns their place and width.
    const ObjectRow& columns() const noexcept { return columns_; }
    // Whether the text is the heading of a column.
    bool isName(const ExportObjectRecord& text) const { return names_.contains(&text); }
    // Returns the number of columns, including those added at the end for words without room.
    std::size_t width() const noexcept { return width_; }
    // Returns the plan of a section; none if it is never shown.
    const Section* find(const ExportSectionRecord& section) const;

private:
    std::vector<Section> sections_;
    std::unordered_map<const ExportSectionRecord*, std::size_t> places_;  // indexes in `sections_`
    ObjectRow columns_;
    // The values that headings name, by heading.
    std::unordered_map<const ExportObjectRecord*, const ExportObjectRecord*> names_;
    std::size_t width_ = 0;
};

}  // namespace varnock::kit
