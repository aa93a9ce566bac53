// Describes the structure of a grid to a format module.
#include "export/records/record_builder.h"
#include "model/grids/cross_tab_object.h"
#include "model/olap/olap_grid_object.h"
#include "model/olap/section_heading.h"

namespace varnock {

// Turns a grid's definition and style into records for a format module, all made in the builder's
// arena. One routine fills the group lists of both axes, and the grid's type decides how much each
// group record holds. Summaries and grid lines are attached to the same record, and an OLAP grid
// can add its heading as an object record. A second method records whether such a heading is shown
// and how it is spaced.
const ExportGridRecord& ExportRecordBuilder::describeGrid(RDGridObject& grid) {
    const RDCrossTabObject* crossTab = asCrossTab(&grid);
    auto& record = arena_.make<ExportGridRecord>({.object = &grid});
    const auto describeGroups = [&](GridAxis axis) {
        std::vector<const ExportGridGroupRecord*> groups;
        // Adds an empty record for an OLAP grid, where a cross-tab has its grand total.
        if (!crossTab) groups.push_back(&arena_.make<ExportGridGroupRecord>());
        for (const auto& entry : grid.definition().groups(axis)) {
            auto& group = arena_.make<ExportGridGroupRecord>();
            // The record joins the list before it is filled, so the early exits below still leave
            // one record per group, in the order of the definition.
            groups.push_back(&group);
            group.colour = entry->backColor();
            // Without a condition field, a group reports only its colour.
            if (!entry->getConditionField()) continue;
            group.field = describeField(entry->getConditionField());
            // Guards the cast below, which holds only for the groups of a cross-tab. Those of an
            // OLAP grid end with colour and field.
            if (!crossTab) continue;
            const RDGroupOptions& options = static_cast<const RDCrossTabGroup&>(*entry).groupOptions();
            group.condition = static_cast<WORD>(options.condition());
            group.descending = options.sortDirection() == QVSortDirection::descending;
            group.suppressSubtotal = entry->isSubtotalSuppressed();
            group.suppressLabel = entry->isLabelSuppressed();
        }
        return groups;
    };
    arena_.makeList(record.rowGroupCount, record.rowGroups, describeGroups(GridAxis::rows), std::identity());
    arena_.makeList(record.columnGroupCount, record.columnGroups, describeGroups(GridAxis::columns),
                    std::identity());
    if (const RDOlapGridObject* ofCube = asOlapGrid(&grid)) {
        record.isOlapGrid = true;
        record.hasHeading = ofCube->getSectionHeading().isShown();
        if (record.hasHeading) record.heading = &describeObject(ofCube->getSectionHeading());
    }

    std::vector<const ExportDescriptorRecord*> summaries;
    for (WORD i = 0; i < grid.getSummaryFieldCount(); ++i)
        summaries.push_back(describeField(grid.getSummaryField(i)));
    arena_.makeList(record.summaryCount, record.summaries, summaries, std::identity());
    if (!summaries.empty()) record.firstSummary = summaries.front();
    // Without summaries, or in an OLAP grid, the arrangement keeps the record's default.
    if (crossTab && !summaries.empty()) {
        const bool isStacked = crossTab->getSummaryOrientation() == FieldArrangement::belowOneAnother;
        record.summaryArrangement = isStacked ? exportSummariesStacked : exportSummariesSideBySide;
    }

    const RDGridStyle& style = grid.style();
    record.showSummaryLabels = style.showSummaryLabels;
    // Grid lines that take up space count as a grid even when showGrid is off.
    record.showGrid = style.showGrid || style.gridLinesTakeSpace;
    record.rowTotalsFirst = style.totalsFirst.rows;
    record.columnTotalsFirst = style.totalsFirst.columns;
    record.suppressEmptyRows = style.suppressEmpty.rows;
    record.suppressEmptyColumns = style.suppressEmpty.columns;
    // Numbers the lines by their place in style.lines, from 0 upwards, so reordering that list
    // would change the kinds.
    WORD kind = 0;
    arena_.makeList(record.lineCount, record.lines, std::span(style.lines.begin(), style.lines.end()),
                    [&](const GridLine& own) {
                        auto& line = arena_.make<ExportGridLineRecord>();
                        line.kind = kind++;
                        line.width = own.width;
                        line.style = static_cast<WORD>(own.style);
                        line.colour = own.colour;
                        line.shown = own.shown;
                        return &line;
                    });
    return record;
}

const ExportGridHeadingRecord& ExportRecordBuilder::describeGridHeading(
    RDOlapGridSectionHeadingObject& heading) {
    auto& record = arena_.make<ExportGridHeadingRecord>({.object = &heading});
    // Only a heading placed above counts as shown; any other place gives false.
    record.shown = heading.place == OlapHeadingPlace::above;
    record.elementSpacing = static_cast<DWORD>(heading.margins.cy);
    return record;
}

}  // namespace varnock
