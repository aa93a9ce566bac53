// How the elements of a cross-tab look when they are made. Hosts can't reach them afterwards, so they must be
// fit to print as they are.
#include "model/grids/cross_tab_object.h"
#include "model/grids/grid_layout.h"
#include "model/objects/field_object.h"
#include "model/objects/value_room.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// The only line of an axis without groups sums up no other lines.
bool holdsTotals(const RDGridGroup& line) {
    return line.getNextGroup() != nullptr;
}

// The font for a total in the weight of the report's summaries, else in normal weight. None when there is no
// such font.
LogicalFont* weighedFont(const RDGridObject& grid, const LogicalFont* font, bool ofTotal) {
    const LogicalFont* summaries = grid.getDefaultFont(object_font::summaryField);
    if (!font || !summaries) return nullptr;
    FontStyle style = font->style();
    style.weight = ofTotal ? summaries->weight() : normalWeight;
    return grid.getReportDefinition()->getFontCache()->getFont(font->getFaceName(), font->getFamily(),
                                                               font->getPitch(), style);
}

// About the width of the texts of a field; 0 for other values.
LONG widthOfTexts(const RDFieldDefinition& field, const LogicalFont& font) {
    // Few values fill a long text field.
    constexpr DWORD mostCharacters = 30;
    if (field.valueType() != ValueType::string) return 0;
    const DWORD characters = field.valueLength() / sizeof(char16_t);
    return static_cast<LONG>(std::min(characters, mostCharacters)) * font.averageWidth();
}

void weighSummary(const RDGridCell& cell, WORD index) {
    RDFontColour& look = *cell.getObjectAt(index)->getFontColour();
    const bool isTotal = holdsTotals(cell.row()) || holdsTotals(cell.column());
    if (LogicalFont* font = weighedFont(cell.row().grid(), look.font.get(), isTotal)) look.font = font;
}

// A number that has lost its first digits would be read as another one.
void forbidClipping(RDFieldObject& summary) {
    RDFieldFormat& format = summary.fieldFormatToChange();
    format.number().allowFieldClipping = format.currency().allowFieldClipping = false;
}

void dressSummary(RDFieldObject& summary) {
    forbidClipping(summary);
    // Texts, too, stand below the label of their column.
    summary.formatToChange().horAlignment = QVAlignment::right;
}

// Beside the rows, a label has room for any usual value, and for the caption of the total below it.
LONG widthOfRowLabels(const RDFieldObject& header, const RDFieldDefinition& field,
                      const RDTextObject* caption) {
    const LONG values = field.valueType() == ValueType::string
                            ? widthOfTexts(field, *header.getFontColour()->font)
                            : widthOfUsualValues(header, field.valueType(), 0);
    return caption ? std::max(values, widthOfWords(*caption)) : values;
}

// Columns have room for a date, but not for one with a time.
LONG widthOfColumnLabels(const RDFieldObject& header, const RDFieldDefinition& field, LONG period) {
    constexpr LONG firstPeriodOfTime = 8;
    return field.valueType() == ValueType::dateTime && period >= firstPeriodOfTime
               ? widthOfUsualValues(header, ValueType::dateTime, 0)
               : widthOfTexts(field, *header.getFontColour()->font);
}

// A date can't go on in a second line. 0 for columns without one.
LONG widthOfDateAbove(const RDGridGroup& column) {
    const RDFieldObject* header = column.headerObject();
    const RDFieldDefinition* field = header ? header->getFieldDefinition() : nullptr;
    const ValueType type = field ? field->valueType() : ValueType::none;
    return type == ValueType::date || type == ValueType::dateTime
               ? widthOfUsualValues(*header, ValueType::date, 0)
               : 0;
}

}  // namespace

void RDCrossTabObject::dressLine(RDGridGroup& line) {
    for (const RDGridCell* cell : line.cells()) {
        for (WORD i = 0; i < cell->getObjectCount(); ++i) weighSummary(*cell, i);
    }
    // The label of a column stands over its numbers, or in the middle of the columns inside it.
    if (RDFieldObject* header = line.isRow() ? nullptr : line.headerObject())
        header->formatToChange().horAlignment = holdsTotals(line) ? QVAlignment::centred : QVAlignment::right;
}

// A single number has room for five digits and a sign. Sums get two digits more, and grand totals four.
void RDCrossTabObject::makeRoomForValues(RDGridGroup& column, WORD index) {
    const RDFieldObject& summary = *column.cells().front()->getObjectAt(index);
    const RDFieldDefinition* field = summary.getFieldDefinition();
    const ValueType type = field ? field->valueType() : ValueType::none;
    LONG width = std::max(summary.getWidth(), widthOfDateAbove(column));
    const bool isSummedUp = type == ValueType::number || type == ValueType::currency;
    SIZE natural;
    if (summary.getNaturalSize(natural))
        width = std::max(width, natural.cx * (!isSummedUp ? 10 : column.index() == 0 ? 17 : 14) / 10);
    for (RDGridCell* cell : column.cells()) cell->setThickness(GridAxis::columns, index, width);
}

void RDCrossTabObject::dressNewSummary(WORD index) {
    for (const auto& cell : definition_.cells()) {
        weighSummary(*cell, index);
        dressSummary(*cell->getObjectAt(index));
    }
    for (const auto& column : definition_.groups(GridAxis::columns)) {
        if (!column->cells().empty()) makeRoomForValues(*column, index);
    }
}

void RDCrossTabObject::elementTypeChanged(RDReportObject& element) {
    RDGridObject::elementTypeChanged(element);
    ObjectPosition place;
    if (!locateObject(element, place)) return;
    const auto [row, column, summary, header] = place.sub;
    if (header != ObjectPosition::none) {
        const GridAxis axis = row != ObjectPosition::none ? GridAxis::rows : GridAxis::columns;
        const WORD entry = axis == GridAxis::rows ? row : column;
        // A file may have given a grand total the header of a group.
        if (entry > 0) makeRoomForLabels(*getCrossTabGroup(axis, entry - 1));
    } else if (row == 0) {
        // For all cells of the column, which are equally wide.
        const SizingElements sizing(*this);
        makeRoomForValues(*getEntry(GridAxis::columns, column), summary);
    }
    computeLayout();
}

void RDCrossTabObject::dressNewEntry(RDGridGroup& entry) {
    dressLine(entry);
    if (entry.index() > 0) dressLine(*getEntry(entry.axis(), entry.index() - 1u));
    for (WORD i = 0; i < getSummaryFieldCount() && !entry.cells().empty(); ++i) {
        for (const RDGridCell* cell : entry.cells()) dressSummary(*cell->getObjectAt(i));
        if (!entry.isRow()) makeRoomForValues(entry, i);
    }

    RDTextObject& caption = *entry.totalHeaderObject();
    if (LogicalFont* font = weighedFont(*this, caption.getFont(), true)) caption.setFont(font);
    if (!entry.isRow()) caption.setHorAlignment(QVAlignment::right);

    if (RDFieldObject* header = entry.headerObject()) {
        forbidClipping(*header);
        makeRoomForLabels(*getCrossTabGroup(entry.axis(), entry.index() - 1u));
    }
}

// Long labels get a wider place beside the rows, and a second line above the columns.
void RDCrossTabObject::makeRoomForLabels(RDCrossTabGroup& group) {
    if (!group.headerObject() || !group.getConditionField()) return;
    const SizingElements sizing(*this);
    // They stand below the labels.
    const bool hasValues = !group.isRow() && !group.cells().empty();
    for (WORD i = 0; i < getSummaryFieldCount() && hasValues; ++i) makeRoomForValues(group, i);
    RDFieldObject& header = *group.headerObject();
    const RDFieldDefinition& field = *group.getConditionField();
    const LONG width = group.isRow() ? widthOfRowLabels(header, field, group.totalHeaderObject())
                                     : widthOfColumnLabels(header, field, group.groupOptions().condition());
    SIZE oneLine;
    if (width <= header.getWidth() || !header.getNaturalSize(oneLine)) return;
    setDepth(group.axis(), header, group.isRow() ? width : std::max(header.getHeight(), 2 * oneLine.cy));
}

}  // namespace varnock
