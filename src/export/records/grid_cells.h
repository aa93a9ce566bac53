// The cells of a cross-tab or OLAP grid for one group of the report, as rows of records.
#pragma once

#include <deque>
#include <functional>
#include <unordered_set>

#include "export/records/record_builder.h"
#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "fields/formats/object_format.h"
#include "model/borders/border.h"
#include "model/grids/grid_axis.h"

namespace varnock {

class DSValueGrid;
class RDGridCell;
class RDOlapGridObject;
class RecordCursor;
struct DSGridHeaderNode;

// The formats of an object, or of a field in a text, as evaluated for one value.
struct ShownFormats {
    CountedPtr<const RDReportObjectFormatInstance> object;
    CountedPtr<const RDAdornmentTypeInstance> border;
    CountedPtr<const RDFontColourInstance> font;
    CountedPtr<const RDFieldFormatInstance> field;
};

// Owns the records of the cells. "Line" means a row or a column, depending on the axis.
class GridCells {
public:
    // `textOf` returns the text that a label shows.
    GridCells(ExportRecordBuilder& objects, RDGridObject& grid, RecordCursor& cursor,
              CountedPtr<const DSValueGrid> values, std::function<CString(RDTextObject&)> textOf);
    ~GridCells();

    // Throws errors, so call it inside `guarded`.
    const ExportGridCellTable& build(bool withSummaryLabels);

private:
    struct Line {
        const DSGridHeaderNode* node;
        LONG start;
        LONG thickness;
        WORD hiddenReason;
    };

    void layOutLines(GridAxis axis);
    WORD hiddenReasonOf(GridAxis axis, const DSGridHeaderNode& node) const;
    bool isEmptyLine(GridAxis axis, const DSGridHeaderNode& node) const;
    const RDGridCell& designOf(WORD rowLevel, WORD columnLevel) const;

    ExportGridRowRecord& makeRow(std::size_t slots, const ExportGridCellRecord**& cells);
    const ExportGridRowRecord& makeHeaderRow(WORD depth);
    const ExportGridRowRecord& makeLabelRow();
    const ExportGridRowRecord& makeDataRow(std::size_t index);
    ExportGridCellRecord& makeCell(RDReportObject* object, std::optional<COLORREF> colour, POINT position);
    ExportGridCellRecord& makeHeaderCell(GridAxis axis, std::size_t index, WORD depth);
    ExportGridCellRecord* makeLabelCell(GridAxis axis, const DSGridHeaderNode& node, WORD summary);
    ExportText labelOf(const DSGridHeaderNode& node, RDReportObject& header);
    // Applies the cell's formats, evaluated for its content in these groups. A header or label has only a row
    // or only a column.
    void applyFormats(ExportGridCellRecord& cell, const DSGridHeaderNode* row,
                      const DSGridHeaderNode* column);
    // Returns the node whose header the line shows at this depth, or null.
    const DSGridHeaderNode* findValueHeader(GridAxis axis, std::size_t index, WORD depth) const;

    // Returns the number of columns before the values: those of the headers and of the summaries' names.
    std::size_t countLeadingColumns() const noexcept {
        return hasLabels_.rows ? headerCount_.rows + 1u : headerCount_.rows;
    }

    // --- olap_grid_cells.cpp
    void addOlapParts(RDOlapGridObject& grid, ExportGridCellTable& table);
    const ExportObjectRecord& describeLabel(RDTextObject& label, const CString& text);

    ExportRecordBuilder& objects_;
    RDGridObject& grid_;
    RecordCursor& cursor_;
    const CountedPtr<const DSValueGrid> values_;
    const std::function<CString(RDTextObject&)> textOf_;
    RecordArena arena_;
    std::deque<ShownFormats> formats_;  // of cells with formulas
    std::unordered_set<const RDReportObject*> withoutFormulas_;
    PerAxis<std::vector<Line>> lines_;
    PerAxis<WORD> headerCount_;  // the number of headers before each line
    PerAxis<bool> hasLabels_;    // whether the names of the summaries follow the headers
    WORD summaryCount_ = 0;
};

}  // namespace varnock
