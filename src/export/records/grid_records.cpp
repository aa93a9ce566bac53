// The structure of a grid.
#include "export/records/record_builder.h"
#include "model/grids/cross_tab_object.h"

namespace varnock {

const ExportGridRecord& ExportRecordBuilder::describeGrid(RDGridObject& grid) {
    const RDCrossTabObject* crossTab = asCrossTab(&grid);
    if (!crossTab) throwErrorCode(errors::notSupported);  // NOT_BUILT: OLAP grids, with their headings
    auto& record = arena_.make<ExportGridRecord>({.object = &grid});
    const auto describeGroup = [this](const auto& entry) {
        const RDGroupOptions& options = static_cast<const RDCrossTabGroup&>(*entry).groupOptions();
        auto& group = arena_.make<ExportGridGroupRecord>();
        group.colour = entry->backColor();
        if (!entry->getConditionField()) return &group;
        group.field = describeField(entry->getConditionField());
        group.condition = static_cast<WORD>(options.condition());
        group.descending = options.sortDirection() == QVSortDirection::descending;
        group.suppressSubtotal = entry->isSubtotalSuppressed();
        group.suppressLabel = entry->isLabelSuppressed();
        return &group;
    };
    arena_.makeList(record.rowGroupCount, record.rowGroups, grid.definition().groups(GridAxis::rows),
                    describeGroup);
    arena_.makeList(record.columnGroupCount, record.columnGroups, grid.definition().groups(GridAxis::columns),
                    describeGroup);

    std::vector<const ExportDescriptorRecord*> summaries;
    for (WORD i = 0; i < grid.getSummaryFieldCount(); ++i)
        summaries.push_back(describeField(grid.getSummaryField(i)));
    arena_.makeList(record.summaryCount, record.summaries, summaries, std::identity());
    if (!summaries.empty()) {
        record.firstSummary = summaries.front();
        const bool isStacked = crossTab->getSummaryOrientation() == FieldArrangement::belowOneAnother;
        record.summaryArrangement = isStacked ? exportSummariesStacked : exportSummariesSideBySide;
    }

    const RDGridStyle& style = grid.style();
    record.showSummaryLabels = style.showSummaryLabels;
    record.showGrid = style.showGrid || style.gridLinesTakeSpace;
    record.rowTotalsFirst = style.totalsFirst.rows;
    record.columnTotalsFirst = style.totalsFirst.columns;
    record.suppressEmptyRows = style.suppressEmpty.rows;
    record.suppressEmptyColumns = style.suppressEmpty.columns;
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

}  // namespace varnock
