/*
 * Turns the computed values of a cross-tab or cube grid into a table of rows and cells for export
 * modules. `build` first lays out the lines of both axes, then creates the header rows, a row of
 * summary labels if wanted, and the data rows, which all take positions and hidden reasons from
 * these lines. Each cell starts with the records of its designed object and gets its own copies
 * only if formulas change its formats. The records, value slots and evaluated formats belong to
 * members of `GridCells`, so the table must not outlive it. `build` adds to the stored lines, so
 * it may run only once per object.
 */
#include "export/records/grid_cells.h"

#include "export/records/format_records.h"
#include "fields/definitions/formula_field_base.h"
#include "fields/values/data_value.h"
#include "fields/values/value_formatter.h"
#include "format/objects/field_value.h"
#include "model/grids/grid_object.h"
#include "model/objects/field_object.h"
#include "model/olap/olap_grid_object.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"
#include "records/cursor/record_cursor.h"
#include "totals/cross_tabs/grid_value_map.h"
#include "totals/cross_tabs/value_grid.h"

namespace varnock {

namespace {

// Decides whether a value counts as nothing for hiding empty rows and columns. A missing value
// counts as empty, and so does a zero.
bool isEmptyCellValue(const RDFieldDefinition& field, const void* value) {
    if (!value) return true;
    const ValueType type = field.valueType();
    if (plainType(type) == ValueType::string) return *static_cast<const char16_t*>(value) == 0;
    // Numbers are compared as doubles, because a negative zero equals 0 although its bytes aren't
    // all zero.
    if (type == ValueType::number || type == ValueType::currency) {
        double number;
        // Copies the bytes, so the slot needs no particular alignment.
        std::memcpy(&number, value, sizeof number);
        return number == 0;
    }
    const auto* bytes = static_cast<const BYTE*>(value);
    return std::all_of(bytes, bytes + storedLength(type), [](BYTE byte) { return byte == 0; });
}

// The first reason given to a cell stays, so callers must pass the most important one first.
// Passing `exportNotHidden` changes nothing that matters, and a later call can still hide the
// cell.
void hideCell(ExportGridCellRecord& cell, WORD reason) {
    if (cell.hidden) return;
    cell.hidden = reason != exportNotHidden;
    cell.hiddenReason = reason;
}

// Whether the format of the field hides the value, such as a suppressed zero. An empty text isn't hidden.
bool isLeftBlank(const ExportGridCellRecord& cell, RecordCursor& cursor) {
    // The origin leads to the formats evaluated for this cell, if there are any. So this must be
    // called after `applyFormats`, and only for a cell that has an object with a field.
    const RecordOrigin& origin = originOf(cell.object);
    if (plainType(origin.object->getFieldDefinition()->recordValueType()) == ValueType::string) return false;
    const RDFieldFormatInstance& format =
        origin.cellFormats ? *origin.cellFormats->field : *origin.object->getFieldFormat();
    // `dropUnshownValue` clears this copy of the pointer, so the cell keeps its content even when
    // it is hidden.
    const void* shown = cell.content;
    orThrow(dropUnshownValue(*origin.object->getFieldDefinition(), format, cursor, shown, nullptr));
    return cell.content && !shown;
}

void placeCellAlong(GridAxis axis, ExportGridCellRecord& cell, LONG start, LONG thickness) {
    (axis == GridAxis::rows ? cell.top : cell.left) = start;
    (axis == GridAxis::rows ? cell.height : cell.width) = thickness;
    // Keeps the 16-bit position in step with `left`, whichever axis was set. It holds only the low
    // bits: a left of 70000 gives 4464.
    cell.shortLeft = static_cast<WORD>(cell.left);
}

}  // namespace

// The builder, grid and cursor are kept by reference and must outlive this object. The values are
// shared, since lines and cells point into them. `textOf` supplies the texts of total headers and
// summary labels.
GridCells::GridCells(ExportRecordBuilder& objects, RDGridObject& grid, RecordCursor& cursor,
                     CountedPtr<const DSValueGrid> values, std::function<CString(RDTextObject&)> textOf)
    : objects_(objects),
      grid_(grid),
      cursor_(cursor),
      values_(std::move(values)),
      textOf_(std::move(textOf)) {}

GridCells::~GridCells() = default;

const ExportGridCellTable& GridCells::build(bool withSummaryLabels) {
    summaryCount_ = grid_.getSummaryFieldCount();
    for (const GridAxis axis : gridAxes) {
        // An axis without groups still has one header, that of the grand total.
        headerCount_[axis] = std::max<WORD>(grid_.getGroupCount(axis), 1);
        hasLabels_[axis] = withSummaryLabels && grid_.hasSummaryLabels(axis);
        layOutLines(axis);
    }
    auto& table = arena_.make<ExportGridCellTable>({.object = &grid_});
    std::vector<const ExportGridRowRecord*> rows;
    // The order of rows in the table is fixed here. With two column groups, labels and five row
    // lines, the table has 2 + 1 + 5 = 8 rows.
    for (WORD depth = 0; depth < headerCount_.columns; ++depth) rows.push_back(&makeHeaderRow(depth));
    if (hasLabels_.columns) rows.push_back(&makeLabelRow());
    for (std::size_t index = 0; index < lines_.rows.size(); ++index) {
        rows.push_back(&makeDataRow(index));
        // Counts only data rows; a header row that is hidden isn't included.
        table.hiddenRowCount += rows.back()->hidden;
    }
    arena_.makeList(table.rowCount, table.rows, rows, std::identity());
    // Counts columns of the grid, not slots of a row. With two summary fields, a data row has
    // twice as many slots as this.
    table.columnCount = static_cast<DWORD>(countLeadingColumns() + lines_.columns.size());
    table.suppressRowGrandTotals = grid_.style().suppressRowGrandTotals;
    table.suppressColumnGrandTotals = grid_.style().suppressColumnGrandTotals;
    table.isComplete = true;
    if (RDOlapGridObject* ofCube = asOlapGrid(&grid_)) addOlapParts(*ofCube, table);
    return table;
}

// Throws instead of returning null, so callers can use the design without a check.
const RDGridCell& GridCells::designOf(WORD rowLevel, WORD columnLevel) const {
    const RDGridCell* cell = grid_.getCell(rowLevel, columnLevel);
    if (!cell) throwErrorCode(errors::notSupported);
    return *cell;
}

// Places the lines of an axis one after another. With a first start of 1000 and a thickness of
// 300, lines start at 1000, 1300 and 1600. Hidden lines take up space as well.
void GridCells::layOutLines(GridAxis axis) {
    GridLength next = 0;
    for (WORD index = 0; index < values_->getCount(axis); ++index) {
        const DSGridHeaderNode& node = values_->getHeader(axis, index);
        // Only leaf nodes have lines. Groups above them are reached later from the leaves, in
        // `findValueHeader`.
        if (node.isNonLeaf) continue;
        const RDGridGroup* group = node.getGroup(grid_);
        if (!group || group->cells().empty()) throwErrorCode(errors::notSupported);
        // The first cell of the group stands for the whole line, both for its thickness and for
        // the start of the first line.
        const RDGridCell& design = *group->cells().front();
        if (lines_[axis].empty()) next = axis == GridAxis::rows ? design.position().y : design.position().x;
        const LONG thickness = thicknessOf(axis, design.size());
        lines_[axis].push_back({&node, keptLength(next), thickness, hiddenReasonOf(axis, node)});
        next += thickness;
    }
}

WORD GridCells::hiddenReasonOf(GridAxis axis, const DSGridHeaderNode& node) const {
    // Hides no line here, because a cube leaves out empty lines itself.
    if (grid_.isOlapGrid()) return exportNotHidden;
    const RDGridStyle& style = grid_.style();
    // Level 0 is the grand total. This test comes first, so a suppressed grand total gets this
    // reason even if it is also empty.
    if (node.level == 0 && style.suppressesGrandTotalLine(axis)) return exportHiddenGrandTotal;
    // Subtotals are the levels between the grand total and the innermost group: with three groups,
    // levels 1 and 2.
    const bool isSubtotal = node.level > 0 && node.level < grid_.getGroupCount(axis);
    if (isSubtotal && grid_.getEntry(axis, node.level)->isSubtotalSuppressed()) return exportHiddenSubtotal;
    // The search for values runs last and only if the style asks for it, because it may go through
    // a whole line.
    return style.suppressEmpty[axis] && isEmptyLine(axis, node) ? exportHiddenEmpty : exportNotHidden;
}

// Looks at each summary field where the line crosses the other axis, totals included, and stops at
// the first value that isn't empty. A line without summary fields counts as empty.
bool GridCells::isEmptyLine(GridAxis axis, const DSGridHeaderNode& node) const {
    const GridAxis across = otherAxis(axis);
    for (WORD index = 0; index < values_->getCount(across); ++index) {
        const DSGridHeaderNode* other = &values_->getHeader(across, index);
        const DSGridCell cell{values_.get(), axis == GridAxis::rows ? &node : other,
                              axis == GridAxis::rows ? other : &node};
        for (WORD summary = 0; summary < summaryCount_; ++summary) {
            const RDFieldDefinition* field = grid_.getSummaryField(summary);
            if (field && !isEmptyCellValue(*field, cell.getValueSlot(*field))) return false;
        }
    }
    return true;
}

// Gives the slots back through `cells` as well, because the row's own pointer is to const and
// callers still have to fill them.
ExportGridRowRecord& GridCells::makeRow(std::size_t slots, const ExportGridCellRecord**& cells) {
    auto& row = arena_.make<ExportGridRowRecord>();
    row.cellCount = static_cast<DWORD>(slots);
    row.cells = cells = arena_.makeArray<const ExportGridCellRecord*>(slots);
    return row;
}

// Without an object, the cell is a bare placeholder whose `object` isn't set, so later code must
// test for that. With one, it gets the designed size and the given position, which headers and
// labels adjust along one axis.
ExportGridCellRecord& GridCells::makeCell(RDReportObject* object, std::optional<COLORREF> colour,
                                          POINT position) {
    auto& cell = arena_.make<ExportGridCellRecord>({.object = object});
    if (!object) return cell;
    cell.object = &objects_.describeObject(*object);
    if (colour) cell.object = &objects_.recoloured(*cell.object, *colour);
    placeCellAlong(GridAxis::rows, cell, position.y, object->getHeight());
    placeCellAlong(GridAxis::columns, cell, position.x, object->getWidth());
    return cell;
}

// Evaluates the formulas of the object for this cell. `row` and `column` are both given for a
// value, but only one of them for a header or label. A cell whose formats come out as designed
// keeps the shared records.
void GridCells::applyFormats(ExportGridCellRecord& cell, const DSGridHeaderNode* row,
                             const DSGridHeaderNode* column) {
    if (!cell.content) return;
    RDReportObject& object = *originOf(cell.object).object;
    // Objects whose formats came out as designed before are skipped, which saves evaluating them
    // for each cell.
    if (withoutFormulas_.contains(&object)) return;
    const bool isValue = row && column;
    // The content of a header or label is already formatted text, so its formulas see a string.
    const ValueType type = isValue ? object.getFieldDefinition()->recordValueType() : ValueType::string;
    const GridValueMap groupValues(row, column, grid_);
    // `shown` isn't read again, but it has to live until the evaluations below are done.
    const RDGridObject::ShownCell shown(grid_, groupValues);
    DataValueView current(type, cell.content);
    const EvaluationContext context{.currentFieldValue = &current, .gridCell = &object};

    ShownFormats formats;
    const RDFieldFormat* const ofField = object.getFieldFormat();
    if (ofField) orThrow(ofField->evaluate(&cursor_, context, type, formats.field));
    orThrow(object.getObjectFormat().evaluateConditions(&cursor_, context, formats.object));
    orThrow(object.getBorderFormat().evaluate(&cursor_, context, formats.border));
    const RDFontColour* const ofFont = designedFontOf({.object = &object});
    FontManager* const fonts = grid_.getReportDefinition()->getFontCache();
    if (ofFont) orThrow(ofFont->evaluate(&cursor_, context, fonts, formats.font));
    // An evaluation without anything to compute gives back the designed object, so equal addresses
    // mean that there were no formulas to apply. Text objects have no field format, and both sides
    // are then null.
    if (formats.field == ofField && formats.object == &object.getObjectFormat() &&
        formats.border == &object.getBorderFormat() && formats.font == ofFont) {
        withoutFormulas_.insert(&object);
        return;
    }

    // The origin keeps the address of the stored formats, so `formats_` must not move its elements
    // when it grows.
    const RecordOrigin origin{.object = &object, .cellFormats = &formats_.emplace_back(std::move(formats))};
    // Each copy is created with the new origin, so that `originOf` finds the evaluated formats
    // from it.
    const auto copyOf = [&]<class Record>(const Record& designed) -> Record& {
        return arena_.make<Record>(origin) = designed;
    };
    ExportObjectRecord& record = copyOf(*cell.object);
    ExportObjectFormatRecord& format = copyOf(*record.format);
    // `makeDataRow` reads this flag afterwards to hide cells that a formula has made invisible.
    format.shown = origin.cellFormats->object->visible;
    record.format = &format;
    if (object.isFieldObject()) {
        // The text stays valid because the evaluated format is in `formats_`, not in a local
        // variable.
        setDisplayString(format, object.getObjectFormat(), *origin.cellFormats->object);
        record.kindRecord = &copyOf(*static_cast<const ExportFieldValueRecord*>(record.kindRecord));
    }
    cell.object = &record;
}

ExportText GridCells::labelOf(const DSGridHeaderNode& node, RDReportObject& header) {
    CountedPtr<DSFieldDataValue> value;
    orThrow(node.makeShownValue(grid_, header.getFieldFormat(), value));
    // Returns an empty text rather than null, so `applyFormats` still evaluates the formats of a
    // header without a value.
    if (!value) return u"";
    ValueFormatter formatter;
    orThrow(formatter.formatSimple(value->valueType(), *value, *header.getFieldFormat()));
    // The formatter is local, so its text has to be copied before it goes.
    return arena_.copy(formatter.getFormattedText());
}

// Finds the header that the line shows at this depth. The header of a group is on the line of the group's
// total or, without a total, on the group's first or last line.
const DSGridHeaderNode* GridCells::findValueHeader(GridAxis axis, std::size_t index, WORD depth) const {
    const std::vector<Line>& lines = lines_[axis];
    // If the grid has entries for grand totals, these take level 0, and the groups start at level
    // 1. So depth 0 then means level 1.
    const WORD level = depth + grid_.hasGrandTotalEntries();
    const DSGridHeaderNode* const header = lines[index].node->findNodeWithLevel(level);
    // A leaf is shown only on its own line. If the line has no node at this level, as on a grand
    // total, the result is null.
    if (!header || !header->isNonLeaf) return header == lines[index].node ? header : nullptr;
    // For index 0, the subtraction wraps to the largest number, which the size test below rejects.
    // No separate test for the first line is needed.
    const std::size_t neighbour = grid_.style().totalsFirst[axis] ? index - 1 : index + 1;
    return neighbour < lines.size() && lines[neighbour].node->findNodeWithLevel(level) == header ? nullptr
                                                                                                 : header;
}

// Creates a header cell. A group's header spans the lines of all its members and of its total. In a
// cross-tab, the total's label is at the next depth.
ExportGridCellRecord& GridCells::makeHeaderCell(GridAxis axis, std::size_t index, WORD depth) {
    const std::vector<Line>& lines = lines_[axis];
    const DSGridHeaderNode* const header = findValueHeader(axis, index, depth);
    // Without a value to show, the line's own node is used, which is a total if a label belongs
    // here.
    const DSGridHeaderNode& node = header ? *header : *lines[index].node;
    const RDGridGroup& entry = *grid_.getEntry(axis, node.level);
    const bool showsValue = header != nullptr;
    // There are three cases: a group's value, the label of a total, or nothing. The last gives a
    // placeholder, such as the deeper header cells of a grand total.
    RDReportObject* object = showsValue            ? static_cast<RDReportObject*>(entry.headerObject())
                             : node.level == depth ? entry.totalHeaderObject()
                                                   : nullptr;
    ExportGridCellRecord& cell =
        makeCell(object, entry.backColor(), object ? object->getPosition() : POINT());
    if (!object) return cell;
    cell.content =
        showsValue ? labelOf(node, *object) : arena_.copy(textOf_(static_cast<RDTextObject&>(*object)));
    // Only the node on this axis is passed on, which tells `applyFormats` that this isn't a value
    // cell.
    const bool isRow = axis == GridAxis::rows;
    applyFormats(cell, isRow ? &node : nullptr, isRow ? nullptr : &node);
    // Without groups, the header keeps its designed place and size.
    if (grid_.getGroupCount(axis) == 0) return cell;

    std::size_t first = index;
    std::size_t last = index;
    // Always false for the label of a total, so such a cell stays on its one line.
    const auto isMember = [&](std::size_t other) {
        return showsValue && lines[other].node->findNodeWithLevel(node.level) == &node;
    };
    while (first > 0 && isMember(first - 1)) --first;
    while (last + 1 < lines.size() && isMember(last + 1)) ++last;
    const LONG margin = thicknessOf(axis, entry.getCellMargins());
    // The margin is taken off at both ends. For three lines of 300 from 1000 on and a margin of
    // 20, the cell starts at 1020 and is 1600 + 300 - 1000 - 40 = 860 thick.
    placeCellAlong(axis, cell, lines[first].start + margin,
                   lines[last].start + lines[last].thickness - lines[first].start - 2 * margin);
    return cell;
}

ExportGridCellRecord* GridCells::makeLabelCell(GridAxis axis, const DSGridHeaderNode& node, WORD summary) {
    const bool isRow = axis == GridAxis::rows;
    // Labels of columns all come from the first entry, while labels of rows come from the entry of
    // the row's own level.
    const auto& labels = grid_.getEntry(axis, isRow ? node.level : WORD{0})->summaryLabels();
    // An entry may have fewer labels than the grid has summary fields; callers then skip the slot.
    if (summary >= labels.size()) return nullptr;
    ExportGridCellRecord& cell = makeCell(labels[summary].get(), {}, labels[summary]->getPosition());
    cell.content = arena_.copy(textOf_(*labels[summary]));
    applyFormats(cell, isRow ? &node : nullptr, isRow ? nullptr : &node);
    return &cell;
}

const ExportGridRowRecord& GridCells::makeHeaderRow(WORD depth) {
    const std::size_t before = countLeadingColumns();
    const ExportGridCellRecord** cells = nullptr;
    ExportGridRowRecord& row = makeRow(before + lines_.columns.size(), cells);
    // Without column groups there is no group at this depth, so the grand total's entry describes
    // the row.
    const RDGridGroup* own = grid_.getGroup(GridAxis::columns, depth);
    const RDGridGroup& group = own ? *own : *grid_.getEntry(GridAxis::columns, 0);
    row.height = group.headerObject() ? group.getHeaderExtent() : group.getTotalHeaderExtent();
    row.level = depth + 1;
    row.hidden = group.isLabelSuppressed();
    row.hiddenReason = row.hidden ? exportHiddenLabel : exportNotHidden;
    // The corner gets cells only for row groups with a suppressed label, so that a module can tell
    // that these columns are hidden.
    for (WORD column = 0; column < grid_.getGroupCount(GridAxis::rows); ++column) {
        if (!grid_.getGroup(GridAxis::rows, column)->isLabelSuppressed()) continue;
        ExportGridCellRecord& placeholder = makeCell(nullptr, {}, {});
        hideCell(placeholder, exportHiddenLabel);
        cells[column] = &placeholder;
    }
    for (std::size_t column = 0; column < lines_.columns.size(); ++column) {
        ExportGridCellRecord& cell = makeHeaderCell(GridAxis::columns, column, depth);
        cell.level = lines_.columns[column].node->level;
        hideCell(cell, lines_.columns[column].hiddenReason);
        cells[before + column] = &cell;
    }
    return row;
}

const ExportGridRowRecord& GridCells::makeLabelRow() {
    // Each leading column takes as many slots as there are summary fields. With two leading
    // columns, three lines and two fields, labels start at slot 4 of 10.
    std::size_t slot = countLeadingColumns() * std::size_t{summaryCount_};
    const ExportGridCellRecord** cells = nullptr;
    ExportGridRowRecord& row = makeRow(slot + lines_.columns.size() * summaryCount_, cells);
    row.level = headerCount_.columns - 1;
    for (const Line& column : lines_.columns) {
        const RDGridCell& design = designOf(0, column.node->level);
        // The slot advances in the loop header, so a label that is skipped doesn't shift those
        // after it.
        for (WORD summary = 0; summary < summaryCount_; ++summary, ++slot) {
            ExportGridCellRecord* cell = makeLabelCell(GridAxis::columns, *column.node, summary);
            const RDReportObject* below = design.getObjectAt(summary);
            if (!cell || !below) continue;
            // The label takes the offset and width of the summary object below it, so both line up
            // even if they were designed differently.
            placeCellAlong(GridAxis::columns, *cell, column.start + design.getObjectOffset(*below).x,
                           below->getWidth());
            cell->level = row.level;
            // Only an empty column hides its labels; other hidden reasons aren't passed on to
            // them.
            if (column.hiddenReason == exportHiddenEmpty) hideCell(*cell, exportHiddenEmpty);
            row.height = std::max(row.height, cell->height);
            cells[slot] = cell;
        }
    }
    return row;
}

const ExportGridRowRecord& GridCells::makeDataRow(std::size_t index) {
    const Line& line = lines_.rows[index];
    // At least 1, so that the row headers have slots even in a grid without summary fields.
    const std::size_t width = std::max<WORD>(summaryCount_, 1);
    std::size_t slot = countLeadingColumns() * width;
    const ExportGridCellRecord** cells = nullptr;
    ExportGridRowRecord& row = makeRow(slot + lines_.columns.size() * width, cells);
    row.height = line.thickness;
    row.level = line.node->level;
    row.hidden = line.hiddenReason != exportNotHidden;
    row.hiddenReason = line.hiddenReason;

    for (WORD depth = 0; depth < headerCount_.rows; ++depth) {
        ExportGridCellRecord& cell = makeHeaderCell(GridAxis::rows, index, depth);
        const RDGridGroup* group = grid_.getGroup(GridAxis::rows, depth);
        if (group && group->isLabelSuppressed()) hideCell(cell, exportHiddenLabel);
        // Placeholders have no object, hence the first test. The format may be the copy that
        // `applyFormats` made for this header.
        if (cell.object && !cell.object->format->shown) hideCell(cell, exportHiddenByFormat);
        // A header uses the first slot of its leading column; the others belong to no header.
        cells[depth * width] = &cell;
    }
    for (WORD summary = 0; hasLabels_.rows && summary < summaryCount_; ++summary) {
        const RDGridCell& first = designOf(row.level, 0);
        ExportGridCellRecord* cell = makeLabelCell(GridAxis::rows, *line.node, summary);
        const RDReportObject* beside = first.getObjectAt(summary);
        if (!cell || !beside) continue;
        // The label takes the offset and height of the summary object in the row's first cell
        // design, as labels of columns do with the object below.
        placeCellAlong(GridAxis::rows, *cell, line.start + first.getObjectOffset(*beside).y,
                       beside->getHeight());
        cell->level = row.level;
        cells[headerCount_.rows * width + summary] = cell;
    }
    for (const Line& column : lines_.columns) {
        const RDGridCell& design = designOf(row.level, column.node->level);
        const DSGridCell values{values_.get(), line.node, column.node};
        for (WORD summary = 0; summary < summaryCount_; ++summary) {
            RDReportObject* object = design.getObjectAt(summary);
            if (!object || !object->getFieldDefinition()) continue;
            const POINT offset = design.getObjectOffset(*object);
            ExportGridCellRecord& cell = makeCell(object, design.column().backColor(),
                                                  {column.start + offset.x, line.start + offset.y});
            // Points at the stored value, not at a text; the module formats it by the cell's
            // records.
            cell.content = values.getValueSlot(*object->getFieldDefinition());
            cell.level = column.node->level;
            // Comes before the tests of the format, so a hidden column stays the reason. A hidden
            // row is marked on the row only.
            hideCell(cell, column.hiddenReason);
            // Formulas are evaluated only for cells in shown rows and columns. `applyFormats` has
            // to come first, since `isLeftBlank` uses the formats it finds.
            if (!cell.hidden && !row.hidden) {
                applyFormats(cell, line.node, column.node);
                if (isLeftBlank(cell, cursor_)) hideCell(cell, exportHiddenByFormat);
            }
            if (!cell.object->format->shown) hideCell(cell, exportHiddenByFormat);
            cells[slot + summary] = &cell;
        }
        // Moves on by the full width even if the design has fewer objects, so each column starts
        // at a fixed slot.
        slot += width;
    }
    return row;
}

}  // namespace varnock
