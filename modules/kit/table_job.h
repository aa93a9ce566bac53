// A report as rows of cells: a row for each record's details and for each line of all other sections, with
// the fields and texts from left to right, and below them the section's cross-tabs and subreports.
#pragma once

#include <functional>
#include <unordered_map>
#include <unordered_set>

#include "kit/area_walker.h"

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
};

class TableJob : public RecordJob {
protected:
    using RecordJob::RecordJob;

    virtual void beginRow(const RowOrigin& origin) = 0;
    // What the cell points to lasts for the call.
    virtual void writeCell(const Services& services, const TableCell& cell) = 0;
    virtual void endRow() = 0;
    // Before the first section of the report, or of a subreport.
    virtual void beginReport(const ExportReportRecord&) {}

    void writeSection(AreaWalker& walker, const ExportAreaRecord& area, const ExportSectionRecord& section,
                      const ExportSectionOptionsRecord& options) override;

    using Objects = std::vector<const ExportObjectRecord*>;
    // The fields and texts from left to right in each row; the grids and subreports from top to bottom.
    struct Plan {
        std::vector<Objects> rows;
        Objects blocks;
    };
    // Stays as the job leaves it.
    Plan& planOf(const ExportAreaRecord& area, const ExportSectionRecord& section);
    // Of the sections that may be shown.
    template <class Visit>
    void forEachPlan(const ExportReportRecord& report, Visit visit) {
        for (const ExportAreaRecord* area : std::span(report.areas, report.areaCount)) {
            const ExportSectionOptionsRecord& options = *area->options;
            const bool waitsForUser = !options.shownWithoutDrillDown && !options.shownWithoutDrillDownFormula;
            if (waitsForUser || !mayBeShown(options)) continue;
            for (const ExportSectionRecord* section : std::span(area->sections, area->sectionCount)) {
                if (mayBeShown(*section->options)) visit(*area, planOf(*area, *section));
            }
        }
    }

    struct Row {
        const ExportAreaRecord* area;
        Objects objects;
    };
    // With those objects that may be shown.
    std::vector<Row> rowsOf(const ExportReportRecord& report);
    // The objects of the row that has the most, in the areas that are meant.
    static Objects fullestOf(const std::vector<Row>& rows,
                             const std::function<bool(const ExportAreaRecord&)>& isMeant);
    // Those that make the table's columns: of the details, or where these show nothing, `others` or any.
    static Objects columnsOf(const std::vector<Row>& rows, const Objects& others = {});

private:
    // Lasts until the next one is asked for.
    TableCell cellOf(const Services& services, const ExportObjectRecord& object);

    std::unordered_map<const ExportSectionRecord*, Plan> plans_;
    std::unordered_set<const ExportReportRecord*> begun_;
    std::u16string text_;
};

}  // namespace varnock::kit
