// A report as rows of cells: a row for each record's details and for each line of all other sections, with
// the fields and texts from left to right, and below them the section's cross-tabs and subreports.
#pragma once

#include <unordered_map>

#include "kit/area_walker.h"
#include "kit/table_design.h"

namespace varnock::kit {

constexpr std::uint32_t noColour = 0xFFFFFFFF;

// A cell. It is empty if it has neither a value nor a text.
struct TableCell {
    const ExportObjectRecord* object = nullptr;
    // The field whose value the cell shows, or null. If the value is a text, it is in `text` and not in
    // `value`. In grids, `text` may also have a text that a formula shows in place of `value`.
    const ExportFieldValueRecord* field = nullptr;
    const void* value = nullptr;
    std::optional<TextView> text = std::nullopt;
    // The grid that the cell belongs to, or null.
    const ExportObjectRecord* grid = nullptr;
    // The background of the cell's row or column in the grid, behind the cell's own colour.
    std::uint32_t groupColour = noColour;
    // 0 for all cells of grids, which simply follow one another.
    std::size_t column = 0;

    std::uint16_t valueType() const { return field->field->valueType; }
};

// Returns the rows that a grid shows, all with the same number of cells: headers, names of summaries, values.
// A header appears in every row or column that it spans. The labels of an OLAP grid come first, in rows of
// their own.
std::vector<std::vector<TableCell>> rowsOfGrid(const ExportObjectRecord& grid,
                                               const ExportGridCellTable& table);

// Where a row comes from.
struct RowOrigin {
    const ExportReportRecord& report;  // the main report or a subreport
    const ExportAreaRecord& area;
    const ExportSectionRecord& section;
    std::uint32_t backColour;  // the section's colour at the current record
    // The number of the row's cells, including those hidden at the current record; 0 for rows of grids.
    std::size_t cellCount = 0;
    // The column after the row's last cell; 0 for rows of grids.
    std::size_t width = 0;
};

class TableJob : public RecordJob {
protected:
    using RecordJob::RecordJob;

    virtual void beginRow(const RowOrigin& origin) = 0;
    // Writes a cell, whose pointers are only valid during the call.
    virtual void writeCell(const Services& services, const TableCell& cell) = 0;
    virtual void endRow() = 0;

    void writeSection(AreaWalker& walker, const ExportAreaRecord& area, const ExportSectionRecord& section,
                      const ExportSectionOptionsRecord& options) override;

    // Assigns columns to the cells of a report or subreport. Jobs that don't write all of its rows override
    // this, and remove the other rows first.
    virtual void layOut(const ExportReportRecord&, TableDesign& design) { design.placeCells(); }
    const TableDesign& designOf(const ExportReportRecord& report);
    // Returns the column of the containing report in which the current subreport begins; 0 for the main
    // report.
    std::size_t firstColumn() const noexcept { return firstColumn_; }

private:
    // Returns the object's cell, which is valid until the next call; none if the object is hidden at the
    // current record. An empty cell instead would block the column for another object that is shown there.
    std::optional<TableCell> cellOf(const Services& services, const ExportObjectRecord& object);

    std::unordered_map<const ExportReportRecord*, TableDesign> designs_;
    std::u16string text_;
    std::size_t firstColumn_ = 0;
};

}  // namespace varnock::kit
