// The sections of a report as rows of cells, which all stand in the same columns: those that paper shows.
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

// None for whatever isn't a field.
const ExportDescriptorRecord* fieldOf(const ExportObjectRecord& object);
// A subreport that isn't only a link.
bool isListInPlace(const ExportObjectRecord& object);
// What is read as a title, a label or the name of a column, and not as a value. Formulas make such words
// around pages; a text field above a group is rather the group's name.
bool isWord(const ExportObjectRecord& object, const ExportAreaRecord& area);
bool isAlignedRight(const ExportObjectRecord& object);

class TableDesign {
public:
    struct Row {
        ObjectRow objects;                 // from left to right
        std::vector<std::size_t> columns;  // of each
    };
    struct Section {
        const ExportAreaRecord* area;
        const ExportSectionRecord* record;
        std::vector<Row> rows;  // of fields and texts
        ObjectRow blocks;       // grids and subreports, from top to bottom
        // Keep the columns of subreports beside other cells free, as cells without a value.
        std::vector<std::unique_ptr<const ExportObjectRecord>> columnsOfLists;

        // Where the rows of a subreport begin.
        std::size_t firstColumnOf(const ExportObjectRecord& list) const;
    };
    // Each record is one row, however its details are laid out, or has a row for each of their lines.
    enum class Details { areOneRow, haveLines };

    explicit TableDesign(const ExportReportRecord& report, Details details = Details::areOneRow);

    // Those that may be shown. What has no place in the table is taken out before `placeCells`.
    std::vector<Section>& sections() noexcept { return sections_; }
    const std::vector<Section>& sections() const noexcept { return sections_; }

    // The texts that are the headings of columns are known from then on, whatever is taken out.
    void findNames();
    // From now on, rows have their columns. These are those of the fullest row of details, and between them
    // one for each value that stands beside all of these or has a heading of its own, and for each label that
    // finds no room beside the figures of its row. Words for which there is no room stand behind them.
    void placeCells();
    // The objects that gave the columns their place and width.
    const ObjectRow& columns() const noexcept { return columns_; }
    // Whether the text is the heading of a column.
    bool isName(const ExportObjectRecord& text) const { return names_.contains(&text); }
    // With what stands behind the columns.
    std::size_t width() const noexcept { return width_; }
    // None if it is never shown.
    const Section* find(const ExportSectionRecord& section) const;

private:
    std::vector<Section> sections_;
    std::unordered_map<const ExportSectionRecord*, std::size_t> places_;  // among these
    ObjectRow columns_;
    // The values of headings.
    std::unordered_map<const ExportObjectRecord*, const ExportObjectRecord*> names_;
    std::size_t width_ = 0;
};

}  // namespace varnock::kit
