// The look of new elements in a cross-tab. Hosts can't reach them later, so they must be fit to print as
// created.
#include "model/grids/cross_tab_object.h"
#include "model/grids/grid_layout.h"
#include "model/objects/field_object.h"
#include "model/objects/value_room.h"
#include "model/report/report_definition.h"
#include "model/settings/new_object_defaults.h"
#include "model/text/text_object.h"

namespace varnock {

namespace {

// Whether the row or column shows totals, because it contains other groups.
bool holdsTotals(const RDGridGroup& line) {
    return line.getNextGroup() != nullptr;
}

// Returns `font` with the weight of the report's font for summaries if `ofTotal`, otherwise with normal
// weight. None if there is no such font.
LogicalFont* weighedFont(const RDGridObject& grid, const LogicalFont* font, bool ofTotal) {
    const LogicalFont* summaries = grid.getDefaultFont(object_font::summaryField);
    if (!font || !summaries) return nullptr;
    FontStyle style = font->style();
    style.weight = ofTotal ? summaries->weight() : normalWeight;
    return grid.getReportDefinition()->getFontCache()->getFont(font->getFaceName(), font->getFamily(),
                                                               font->getPitch(), style);
}

// The greatest width of labels, in characters. Row names, four quarters and their total then fit on a page.
// The few longer texts are printed in a smaller font.
constexpr DWORD maxCharacters = 25;

// Returns the approximate width of a text field's values; 0 for fields of other types.
LONG widthOfTexts(const RDFieldDefinition& field, const LogicalFont& font) {
    if (field.valueType() != ValueType::string) return 0;
    const DWORD characters = field.usualLength() / sizeof(char16_t);
    return static_cast<LONG>(std::min(characters, maxCharacters)) * font.averageWidth();
}

// Returns the width of the longest group name if the groups have a specified order, otherwise 0.
LONG widthOfGroupNames(const RDFieldObject& header, const RDGroupOptions& options) {
    if (!options.specifiedGroups()) return 0;
    LONG widest = widthOfWords(header, options.specifiedOthersName());
    for (const RDValueRange& group : options.specifiedGroups()->ranges)
        widest = std::max(widest, widthOfWords(header, group.name));
    return std::min(widest, LONG{maxCharacters} * header.getFontColour()->font->averageWidth());
}

void weighSummary(const RDGridCell& cell, WORD index) {
    RDFontColour& look = *cell.getObjectAt(index)->getFontColour();
    const bool isTotal = holdsTotals(cell.row()) || holdsTotals(cell.column());
    if (LogicalFont* font = weighedFont(cell.row().grid(), look.font.get(), isTotal)) look.font = font;
}

// Aligns the summary right, even a text, to match the label of its column.
void alignSummary(RDFieldObject& summary) {
    summary.formatToChange().horAlignment = QVAlignment::right;
}

// Returns the width of a row's label that fits any usual value, and the caption of the total.
LONG widthOfRowLabels(const RDFieldObject& header, const RDGroupOptions& options,
                      const RDTextObject* caption) {
    const RDFieldDefinition& field = *options.conditionField();
    const LONG values = field.valueType() == ValueType::string
                            ? widthOfTexts(field, *header.getFontColour()->font)
                            : widthOfUsualValues(header, field.valueType(), 0);
    return std::max({values, widthOfGroupNames(header, options), caption ? widthOfWords(*caption) : 0});
}

bool hasDatesWithTimes(const RDGroupOptions& options) {
    constexpr LONG firstPeriodOfTime = 8;
    return options.conditionField()->valueType() == ValueType::dateTime &&
           options.condition() >= firstPeriodOfTime;
}

// Returns the width of a column's label that fits its values. Ignores dates without times, which always fit.
LONG widthOfColumnLabels(const RDFieldObject& header, const RDGroupOptions& options) {
    const LONG values = hasDatesWithTimes(options)
                            ? widthOfUsualValues(header, ValueType::dateTime, 0)
                            : widthOfTexts(*options.conditionField(), *header.getFontColour()->font);
    return std::max(values, widthOfGroupNames(header, options));
}

// Returns the width of the dates or times in the column's label, because these can't wrap; 0 for other
// labels.
LONG widthOfMomentAbove(const RDGridGroup& column) {
    const RDFieldObject* header = column.headerObject();
    if (!header || !column.getConditionField()) return 0;
    const ValueType type = column.getConditionField()->valueType();
    const bool hasTimes = type == ValueType::time ||
                          hasDatesWithTimes(static_cast<const RDCrossTabGroup&>(column).groupOptions());
    const LONG times = hasTimes ? widthOfUsualValues(*header, ValueType::time, 0) : 0;
    const bool hasDates = type == ValueType::date || type == ValueType::dateTime;
    return std::max(times, hasDates ? widthOfUsualValues(*header, ValueType::date, 0) : 0);
}

}  // namespace

void RDCrossTabObject::dressLine(RDGridGroup& line) {
    for (const RDGridCell* cell : line.cells()) {
        for (WORD i = 0; i < cell->getObjectCount(); ++i) weighSummary(*cell, i);
    }
    // Aligns the label of a column with the numbers below it, or centres it above the columns inside it.
    if (RDFieldObject* header = line.isRow() ? nullptr : line.headerObject())
        header->formatToChange().horAlignment = holdsTotals(line) ? QVAlignment::centred : QVAlignment::right;
}

// Widens a summary to fit the same values as a new field, and one digit more in a grand total.
void RDCrossTabObject::makeRoomForValues(RDGridGroup& column, WORD index) {
    const RDFieldObject& summary = *column.cells().front()->getObjectAt(index);
    const RDFieldDefinition* field = summary.getFieldDefinition();
    const ValueType type = field ? field->valueType() : ValueType::none;
    LONG width = std::max(summary.getWidth(), widthOfMomentAbove(column));
    const bool isSummedUp = type == ValueType::number || type == ValueType::currency;
    // Gives truth values the width of a date, because "True" is shorter than most labels.
    if (isMomentType(type) || isSummedUp || type == ValueType::boolean) {
        const ValueType widest = type == ValueType::boolean ? ValueType::date : type;
        width = std::max(width, widthOfUsualValues(summary, widest, 0));
    }
    SIZE natural;
    if (summary.getNaturalSize(natural))
        width = std::max(width, natural.cx * (isSummedUp && column.index() == 0 ? 17 : 10) / 10);
    // The layout then makes the summaries above and below this one as wide, unless they are wider.
    for (const RDGridCell* cell : column.cells()) cell->getObjectAt(index)->setWidth(width);
}

void RDCrossTabObject::dressNewSummary(WORD index) {
    for (const auto& cell : definition_.cells()) {
        weighSummary(*cell, index);
        alignSummary(*cell->getObjectAt(index));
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
        // Skips the grand total. It belongs to no group, but has a header in some files.
        if (entry > 0) makeRoomForLabels(*getCrossTabGroup(axis, entry - 1));
    } else if (row == 0) {
        // Adapts the whole column when its first cell changes, because its cells are equally wide.
        const SizingElements sizing(*this);
        makeRoomForValues(*getEntry(GridAxis::columns, column), summary);
    }
    computeLayout();
}

void RDCrossTabObject::dressNewEntry(RDGridGroup& entry) {
    dressLine(entry);
    if (entry.index() > 0) dressLine(*getEntry(entry.axis(), entry.index() - 1u));
    for (WORD i = 0; i < getSummaryFieldCount() && !entry.cells().empty(); ++i) {
        for (const RDGridCell* cell : entry.cells()) alignSummary(*cell->getObjectAt(i));
        if (!entry.isRow()) makeRoomForValues(entry, i);
    }

    RDTextObject& caption = *entry.totalHeaderObject();
    if (LogicalFont* font = weighedFont(*this, caption.getFont(), true)) caption.setFont(font);
    if (!entry.isRow()) caption.setHorAlignment(QVAlignment::right);

    if (entry.headerObject()) makeRoomForLabels(*getCrossTabGroup(entry.axis(), entry.index() - 1u));
}

// Makes room for long labels: widens those of rows, and adds a second line to those of columns.
void RDCrossTabObject::makeRoomForLabels(RDCrossTabGroup& group) {
    if (!group.headerObject() || !group.getConditionField()) return;
    const SizingElements sizing(*this);
    // Widens a column's values first, because its label is as wide as they are.
    const bool hasValues = !group.isRow() && !group.cells().empty();
    for (WORD i = 0; i < getSummaryFieldCount() && hasValues; ++i) makeRoomForValues(group, i);
    RDFieldObject& header = *group.headerObject();
    const RDGroupOptions& options = group.groupOptions();
    const LONG width = group.isRow() ? widthOfRowLabels(header, options, group.totalHeaderObject())
                                     : widthOfColumnLabels(header, options);
    SIZE oneLine;
    if (width <= header.getWidth() || !header.getNaturalSize(oneLine)) return;
    setDepth(group.axis(), header, group.isRow() ? width : std::max(header.getHeight(), 2 * oneLine.cy));
}

}  // namespace varnock
