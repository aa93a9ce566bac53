/* The records that describe cross-tabs and OLAP grids to export format modules: their structure when a job
 * starts, their cells when a module calls `getGridCells`. */
#pragma once

#include "object_records.h"

struct ExportGridGroupRecord {
    EXPORT_RECORD_HEAD;
    const struct ExportDescriptorRecord* field;
    uint16_t condition;
    uint16_t descending;
    uint32_t colour;
    int32_t suppressSubtotal;
    int32_t suppressLabel;
};

struct ExportGridLineRecord {
    EXPORT_RECORD_HEAD;
    uint16_t kind;
    int32_t width;
    uint16_t style;
    uint32_t colour;
    int32_t shown;
};

struct ExportGridHeadingRecord {
    EXPORT_RECORD_HEAD;
    int32_t shown;
    uint32_t elementSpacing;
};

enum ExportSummaryArrangement { exportNoSummaries, exportSummariesStacked, exportSummariesSideBySide };

/* The first row group and the first column group are the grand totals. */
struct ExportGridRecord {
    EXPORT_RECORD_HEAD;
    uint16_t rowGroupCount;
    const struct ExportGridGroupRecord* const* rowGroups;
    uint16_t columnGroupCount;
    const struct ExportGridGroupRecord* const* columnGroups;
    const struct ExportDescriptorRecord* firstSummary;
    uint16_t summaryCount;
    const struct ExportDescriptorRecord* const* summaries;
    int32_t showGrid;
    uint16_t lineCount;
    const struct ExportGridLineRecord* const* lines;
    int32_t hasHeading;
    const struct ExportObjectRecord* heading;
    int32_t isOlapGrid;
    int32_t rowTotalsFirst;
    int32_t columnTotalsFirst;
    int32_t suppressEmptyRows;
    int32_t suppressEmptyColumns;
    uint16_t summaryArrangement;
    int32_t showSummaryLabels;
};

enum ExportHiddenReason {
    exportNotHidden = 0,
    exportHiddenSubtotal = 1,
    exportHiddenEmpty = 2,
    exportHiddenGrandTotal = 3,
    exportHiddenLabel = 4,
    exportHiddenByFormat = 5
};

struct ExportGridCellRecord {
    EXPORT_RECORD_HEAD;
    uint16_t shortLeft; /* the low 16 bits of `left` */
    int32_t top;
    int32_t width;
    int32_t height;
    const struct ExportObjectRecord* object; /* null if the cell shows nothing */
    const void* content; /* the text of a header or label, the value of a data cell, or null */
    int32_t left;
    int32_t hidden;
    uint16_t level; /* of the column's group */
    uint16_t hiddenReason;
};

/* A header row has one cell for each column. In other rows, each column has one cell for each summary, and a
 * row header is in the first of them. */
struct ExportGridRowRecord {
    EXPORT_RECORD_HEAD;
    int32_t height;
    const struct ExportGridCellRecord* const* cells; /* some are null */
    int32_t hidden;
    uint16_t level;
    uint16_t hiddenReason;
    uint32_t cellCount;
};

struct ExportGridHeadingElementsRecord {
    EXPORT_RECORD_HEAD;
    uint16_t partCount;
    const struct ExportObjectRecord* const* parts;
};

/* The table begins with a header row for each column group and a header column for each row group, at least
 * one of each. Then follow the row or column of summary labels, if there is one, and the values. */
struct ExportGridCellTable {
    EXPORT_RECORD_HEAD;
    uint32_t rowCount;
    uint32_t columnCount;
    const struct ExportGridRowRecord* const* rows;
    uint16_t headingElementCount;
    const struct ExportGridHeadingElementsRecord* const* headingElements;
    uint32_t hiddenRowCount;
    int32_t suppressRowGrandTotals;
    int32_t suppressColumnGrandTotals;
    uint16_t unused[2];
    const uint16_t* rowDimensionSpans; /* only for OLAP grids */
    const uint16_t* columnDimensionSpans;
    int32_t isComplete; /* always 1 */
};
