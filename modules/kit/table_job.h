// A report as rows of cells: a row for each record's details and for each line of all other sections, with
// the fields and texts from left to right, and below them the section's cross-tabs and subreports.
#pragma once

#include <unordered_map>

#include "kit/area_walker.h"
#include "kit/table_design.h"

namespace varnock::kit {

constexpr std::uint32_t noColour = 0xFFFFFFFF;

// One with neither a value nor a text is empty.
struct TableCell {
    const ExportObjectRecord* object = nullptr;
    // Of a field. A text stands in `text` instead of `value`; in grids, a display string stands there beside
    // it.
    const ExportFieldValueRecord* field = nullptr;
    const void* value = nullptr;
    std::optional<TextView> text = std::nullopt;
    // The grid that it belongs to, and the colour of its groups there, which lies behind its own.
    const ExportObjectRecord* grid = nullptr;
    std::uint32_t groupColour = noColour;
    // Cells of grids follow each other.
    std::size_t column = 0;

    std::uint16_t valueType() const { return field->field->valueType; }
};

// The rows that a grid shows, each with as many cells: headers, names of summaries, values. A header stands
// in every row or column that it spans. The labels of an OLAP grid come before, in rows of their own.
std::vector<std::vector<TableCell>> rowsOfGrid(const ExportObjectRecord& grid,
                                               const ExportGridCellTable& table);

// Where a row comes from.
struct RowOrigin {
    const ExportReportRecord& report;  // the main one or a subreport
    const ExportAreaRecord& area;
    const ExportSectionRecord& section;
    std::uint32_t backColour;  // the section's at the present record
    // Those that it may have at any record, and the column behind the last; 0 for rows of grids.
    std::size_t cellCount = 0;
    std::size_t width = 0;
};

class TableJob : public RecordJob {
protected:
    using RecordJob::RecordJob;

    virtual void beginRow(const RowOrigin& origin) = 0;
    // What the cell points to lasts for the call.
    virtual void writeCell(const Services& services, const TableCell& cell) = 0;
    virtual void endRow() = 0;

    void writeSection(AreaWalker& walker, const ExportAreaRecord& area, const ExportSectionRecord& section,
                      const ExportSectionOptionsRecord& options) override;

    // Jobs may have only some rows of the report, or of a subreport.
    virtual void layOut(const ExportReportRecord&, TableDesign& design) { design.placeCells(); }
    const TableDesign& designOf(const ExportReportRecord& report);
    // Of the present report: where it stands among the columns of the one around it.
    std::size_t firstColumn() const noexcept { return firstColumn_; }

private:
    // Lasts until the next one is asked for. None for an object that the present record hides: another may
    // take its turn in that column.
    std::optional<TableCell> cellOf(const Services& services, const ExportObjectRecord& object);

    std::unordered_map<const ExportReportRecord*, TableDesign> designs_;
    std::u16string text_;
    std::size_t firstColumn_ = 0;
};

}  // namespace varnock::kit
