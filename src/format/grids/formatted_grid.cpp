#include "format/grids/formatted_grid.h"

#include "fields/values/value_marks.h"
#include "format/generator/page_errors.h"
#include "format/objects/field_value.h"
#include "format/objects/formatted_field.h"
#include "format/objects/formatted_text.h"
#include "model/grids/grid_cell.h"
#include "model/objects/field_object.h"
#include "model/objects/value_room.h"
#include "model/report/report_definition.h"
#include "model/text/text_object.h"
#include "records/cursor/record_cursor.h"
#include "records/source/data_source_base.h"
#include "rows/values/field_values.h"
#include "totals/cross_tabs/grid_value_map.h"

namespace varnock {

namespace {

using pageErrors::gridNotFormatted;

// The minimum gap between the left edge of a sheet of paper and the part of a grid that continues there.
constexpr LONG minGapBeforePiece = 60;
// Wider than any real grid, but small enough that adding lengths can't overflow.
constexpr GridLength widestGrid = 1 << 29;
// The maximum number of lines for a group's name: fewer beside rows, which become higher with each line, than
// above columns, which are narrow.
constexpr PerAxis<std::size_t> maxLinesOfName{4, 8};

ErrorNumber formatGridField(RDFieldObject& design, const void* value, const FormatArguments& arguments,
                            std::unique_ptr<PFFormattedReportObject>& formatted,
                            ValueType namedType = ValueType::string) {
    std::unique_ptr<PFFormattedFieldObject> field;
    if (ErrorNumber error = PFFormattedFieldObject::create(design, arguments.cursor, value, &design, field))
        return error;
    field->setNamedType(namedType);
    if (ErrorNumber error = field->format(arguments)) return error;
    field->updateForPage(arguments.environment);
    formatted = std::move(field);
    return errors::none;
}

// Returns the type of the group's values if its labels show numbers or dates that must not be cut off;
// otherwise `string`.
ValueType namedTypeOf(const RDFieldObject& label, const RDGridGroup& group) {
    const RDFieldDefinition* const field = group.getConditionField();
    const auto* const named = dynamic_cast<const RDCrossTabGroup*>(&group);
    if (!field || !staysWhole(field->valueType(), *label.getFieldFormat())) return ValueType::string;
    const ValueType type = named ? typeOfNames(named->groupOptions()) : field->valueType();
    return type == ValueType::none ? ValueType::string : type;
}

}  // namespace

PFFormattedGridObject::PFFormattedGridObject(RDGridObject& grid) noexcept : PFFormattedReportObject(grid) {}

RDGridObject& PFFormattedGridObject::gridObject() const noexcept {
    return static_cast<RDGridObject&>(reportObject());
}

// --- Rows, columns and pieces

ErrorNumber PFFormattedGridObject::format(const FormatArguments& arguments) {
    const TimingScope timing(arguments.environment.report().document()->timingStatistics(),
                             TimingCategory::grid, {.counted = !arguments.state});
    if (ErrorNumber error = evaluateFormats(arguments.cursor, {})) return error;
    setDesignedBounds(arguments);
    if (!isVisible() || arguments.isWithoutPage) return errors::none;
    if (ErrorNumber error = findContent(arguments); error || !content_) return error;
    return placeContent(arguments);
}

ErrorNumber PFFormattedGridObject::placeContent(const FormatArguments& arguments) {
    if (isEmpty()) {
        setSize({sizeOfEmptyGrid.cx, std::max<LONG>(sizeOfEmptyGrid.cy - consumedHeight(), 0)});
        return errors::none;
    }
    GridProgress next = progressOf(arguments);
    bool fits = false;
    if (ErrorNumber error = placeRows(arguments, next.row, fits)) return error;
    if (!fits) return waitForNextPage(arguments);
    if (next.row != GridProgress::afterRows) continueAt(next);
    return placeColumns(arguments);
}

ErrorNumber PFFormattedGridObject::findContent(const FormatArguments& arguments) {
    const auto* state = dynamic_cast<const PFFormattedGridObjectState*>(arguments.state);
    if (state && state->content()) {
        content_ = state->content();
        return errors::none;
    }
    GridContent content;
    if (ErrorNumber error = fetchValueGrid(arguments, content.values); error || !content.values) return error;
    for (const GridAxis axis : gridAxes) {
        for (WORD index = 0; index < content.values->getCount(axis); ++index) {
            const DSGridHeaderNode& header = content.values->getHeader(axis, index);
            if (header.getGroup(gridObject()) && !isHidden(*content.values, header))
                content.shown[axis].push_back(index);
        }
    }
    if (ErrorNumber error = findGrowthOfHeadings(content, arguments)) return error;
    content_ = std::make_shared<const GridContent>(std::move(content));
    return errors::none;
}

GridProgress PFFormattedGridObject::progressOf(const FormatArguments& arguments) {
    const auto* state = dynamic_cast<const PFFormattedGridObjectState*>(arguments.state);
    return state ? state->progress() : GridProgress{};
}

bool PFFormattedGridObject::isEmpty() const noexcept {
    return content_->values->getRowCount() == 0 || content_->values->getColumnCount() == 0;
}

LONG PFFormattedGridObject::roomOnPage(const FormatArguments& arguments) const {
    return arguments.bottomLimit - getBounds().top - getBottomBorderInset();
}

ErrorNumber PFFormattedGridObject::placeRows(const FormatArguments& arguments, DWORD& row, bool& fits) {
    const std::vector<WORD>& rows = content_->shown.rows;
    const LONG room = roomOnPage(arguments) - bodyOffset_.y;
    const bool hasWholePage = arguments.atColumnTop && getBorderRect().top <= 0;
    piece_.emplace(gridObject(), true, content_->headingGrowth);
    // Cuts off the names of columns if they would take more than half of a whole page.
    if (hasWholePage && piece_->origin.rows > room / 2) piece_.emplace(gridObject(), true);

    auto next = std::ranges::lower_bound(rows, row, {}, [](WORD index) { return DWORD{index}; });
    for (; next != rows.end(); ++next) {
        const DSGridHeaderNode& header = content_->values->getRowHeader(*next);
        LONG growth = 0;
        if (ErrorNumber error = findGrowthOfRow(next, arguments, growth)) return error;
        if (piece_->addBand(header, room, growth)) continue;
        // If even a whole page has no room for the row, cuts off the end of the row's name rather than omit
        // the row.
        if (!hasWholePage || !piece_->bands.rows.empty() || !piece_->addBand(header, room)) break;
    }

    fits = piece_->size().cy <= room && (next == rows.end() || !piece_->bands.rows.empty());
    if (fits)
        row = next == rows.end() ? GridProgress::afterRows : *next;
    else
        piece_.reset();
    return errors::none;
}

ErrorNumber PFFormattedGridObject::findGrowthOfRow(std::vector<WORD>::const_iterator row,
                                                   const FormatArguments& arguments, LONG& growth) const {
    growth = 0;
    const std::vector<WORD>& rows = content_->shown.rows;
    const DSGridHeaderNode& own = content_->values->getRowHeader(*row);
    const RDGridGroup& group = *own.getGroup(gridObject());
    // Rows with several summaries are high enough for several lines.
    const LONG height = group.lineSize().cy - 2 * group.getInsets().cy;
    const auto isInRow = [&](WORD index, const DSGridHeaderNode& header) {
        return content_->values->getRowHeader(index).findNodeWithLevel(header.level) == &header;
    };
    // Stops at outer groups with several rows, because their names have the height of all these rows.
    for (const DSGridHeaderNode* header = &own; header; header = header->parent) {
        if ((row != rows.begin() && isInRow(row[-1], *header)) ||
            (row + 1 != rows.end() && isInRow(row[1], *header)))
            break;
        const RDFieldObject* const label = header->getGroup(gridObject())->headerObject();
        LONG needed = 0;
        if (!label || gridObject().style().indentRowLabels) continue;
        if (ErrorNumber error = findGrowthForName(*header, {label->getWidth(), height}, arguments, needed))
            return error;
        growth = std::max(growth, needed);
    }
    return errors::none;
}

ErrorNumber PFFormattedGridObject::findGrowthOfHeadings(GridContent& content,
                                                        const FormatArguments& arguments) const {
    const std::vector<WORD>& columns = content.shown.columns;
    const LONG betweenColumns = gridObject().getGridLineWidth(grid_line::betweenColumns);
    content.headingGrowth.resize(gridObject().getEntryCount(GridAxis::columns));
    for (WORD level = 0; level < content.headingGrowth.size(); ++level) {
        const DSGridHeaderNode* header = nullptr;
        GridLength width = 0;
        for (std::size_t i = 0; i <= columns.size(); ++i) {
            const DSGridHeaderNode* const own =
                i < columns.size() ? &content.values->getColumnHeader(columns[i]) : nullptr;
            const DSGridHeaderNode* const next = own ? own->findNodeWithLevel(level) : nullptr;
            if (header && next != header) {
                const RDGridGroup& group = *header->getGroup(gridObject());
                const RDFieldObject* const label = group.headerObject();
                const SIZE room{keptLength(width - 2 * GridLength{group.getInsets().cx}),
                                label ? label->getHeight() : 0};
                LONG needed = 0;
                if (ErrorNumber error = findGrowthForName(*header, room, arguments, needed)) return error;
                content.headingGrowth[level] = std::max(content.headingGrowth[level], needed);
            }
            width = next == header ? width + betweenColumns : 0;
            header = next;
            if (own) width += own->getGroup(gridObject())->lineSize().cx;
        }
    }
    return errors::none;
}

ErrorNumber PFFormattedGridObject::findGrowthForName(const DSGridHeaderNode& header, SIZE room,
                                                     const FormatArguments& arguments, LONG& growth) const {
    growth = 0;
    const RDGridGroup& group = *header.getGroup(gridObject());
    RDFieldObject* const label = group.headerObject();
    CZDrawContext* const context = arguments.environment.measuringContext();
    // Makes no room for long names in a frame that can't grow, because the values are more important.
    if (arguments.environment.dropsRest) return errors::none;
    if (!label || !context || (group.getNextGroup() && group.isLabelSuppressed()) ||
        gridObject().isOlapGrid() || label->getObjectFormat().hasConditions() ||
        label->getObjectFormat().rotation != 0 || namedTypeOf(*label, group) != ValueType::string)
        return errors::none;
    CountedPtr<DSFieldDataValue> name;
    const void* value = nullptr;
    LogicalFont* const font = label->getFontColour()->font.get();
    if (ErrorNumber error = header.makeShownValue(gridObject(), label->getFieldFormat(), name)) return error;
    if (!name || plainType(name->valueType()) != ValueType::string) return errors::none;
    if (ErrorNumber error = name->getValue(value)) return error;
    if (!value || !font || !context->selectFont(font)) return errors::none;
    const TextView text(static_cast<const char16_t*>(value));
    // A name that is only slightly too wide is printed in a smaller font and needs no further lines.
    if (context->getTextExtent(text).cx * 3 / 4 <= room.cx) return errors::none;

    // Uses a smaller font for the whole name if one of its words is too long.
    const WholeText whole = keptWhole(*context, arguments.environment.fonts(), *font, CString(text),
                                      ValueType::string, {room.cx, maxLength});
    StyledText styled;
    const TextStyle style{whole.font};
    styled.beginParagraph({}, style, true);
    styled.append(text, style);
    CountedPtr<const ScriptTextLayout> layout;
    if (ErrorNumber error = ScriptTextLayout::create(std::move(styled), *context, room.cx, layout))
        return error;
    const LineRange lines = layout->linesFrom(0, maxLinesOfName[group.axis()]);
    growth = std::max<LONG>(layout->getHeight(lines) - room.cy, 0);
    return errors::none;
}

ErrorNumber PFFormattedGridObject::waitForNextPage(const FormatArguments& arguments) {
    if (arguments.atColumnTop && getBorderRect().top <= 0) return setError(gridNotFormatted);
    needsNewPage_ = true;
    setSize({});
    return errors::none;
}

void PFFormattedGridObject::continueAt(GridProgress progress, LONG height) {
    if (piece_) height = std::max(height, bodyOffset_.y + piece_->size().cy);
    const LONG consumed = std::min(consumedHeight() + height, maxLength);
    continueWith(std::make_unique<PFFormattedGridObjectState>(reportObject(), consumed, progress, content_));
}

ErrorNumber PFFormattedGridObject::placeColumns(const FormatArguments& arguments) {
    const RDGridStyle& style = gridObject().style();
    const auto& [sheetWidth, corner] = arguments.sheets;
    if (sheetWidth <= 0) return setError(pageErrors::nothingFits);

    const LONG gapBeforePiece = std::max(getBounds().left - getBorderRect().left, minGapBeforePiece);
    const std::vector<WORD>& columns = content_->shown.columns;
    auto column = columns.begin();
    for (PFFormattedGridObject* current = this;;) {
        GridPiece& piece = *current->piece_;
        const GridLength left = current->getBodyCorner().x;
        const auto addColumn = [&](GridLength right) {
            return column != columns.end() &&
                   piece.addBand(content_->values->getColumnHeader(*column), right - left);
        };
        // Places the first column whatever its width, even if the piece then spans several sheets.
        if (addColumn(widestGrid)) ++column;
        const GridLength lastTwip = std::max<GridLength>(corner + left + piece.size().cx - 1, 0);
        const GridLength sheetEnd = (lastTwip / sheetWidth + 1) * sheetWidth - corner;
        while (addColumn(style.keepColumnsTogether ? std::min(sheetEnd, widestGrid) : widestGrid)) ++column;

        current->setSize({current->bodyOffset_.x + piece.size().cx, bodyOffset_.y + piece.size().cy});
        if (ErrorNumber error = current->fillPiece(arguments)) return error;
        if (column == columns.end()) break;
        if (sheetEnd >= widestGrid || !style.keepColumnsTogether || piece.bands.columns.empty())
            return setError(gridNotFormatted);

        current = laterPieces_.emplace_back(createPiece()).get();
        current->becomePieceOf(*this);
        current->setPosition({static_cast<LONG>(sheetEnd + gapBeforePiece), getBounds().top});
        current->content_ = content_;
        current->bodyOffset_.y = bodyOffset_.y;
        current->piece_.emplace(gridObject(), style.repeatRowLabels, piece_->headingGrowth).bands.rows =
            piece_->bands.rows;
    }
    std::ranges::reverse(laterPieces_);
    return errors::none;
}

std::unique_ptr<PFFormattedReportObject> PFFormattedGridObject::takeNextPiece() {
    if (laterPieces_.empty()) return nullptr;
    std::unique_ptr<PFFormattedGridObject> next = std::move(laterPieces_.back());
    laterPieces_.pop_back();
    next->laterPieces_.swap(laterPieces_);
    return next;
}

// --- Cells and headings

ErrorNumber PFFormattedGridObject::fillPiece(const FormatArguments& outer) {
    // While pages are only counted, makes no objects, because they don't affect where pages break.
    if (outer.environment.countingOnly && !outer.mayChangeVariables) return errors::none;
    if (outer.cursor.dataSource()->poll()) return setError(errors::userCancelled);
    const FormatArguments arguments{.cursor = outer.cursor, .environment = outer.environment};

    ErrorNumber error;
    for (std::size_t column = 0; column < piece_->bands.columns.size() && !error; ++column) {
        for (std::size_t row = 0; row < piece_->bands.rows.size() && !error; ++row)
            error = formatCell(row, column, arguments);
    }
    // Formulas run column by column, but `cellObjects_` is kept row by row.
    std::ranges::stable_sort(cellObjects_, {}, [](const CellObject& cell) { return cell.line.rows; });

    piece_->buildHeadings();
    headingObjects_.resize(piece_->headings.size());
    for (std::size_t index = 0; index < headingObjects_.size() && !error; ++index)
        error = formatHeading(piece_->headings[index], arguments, headingObjects_[index]);
    if (error) return setError(gridNotFormatted, error);
    forEachObject([this](PFFormattedReportObject& object) { object.setPageContent(getPageContent()); });
    return errors::none;
}

ErrorNumber PFFormattedGridObject::formatCell(std::size_t row, std::size_t column,
                                              FormatArguments arguments) {
    const PFGridBand& rowBand = piece_->bands.rows[row];
    const PFGridBand& columnBand = piece_->bands.columns[column];
    const RDGridCell* const design = gridObject().getCell(rowBand.header->level, columnBand.header->level);
    if (!design) return errors::none;
    const DSGridCell cell{content_->values.get(), rowBand.header, columnBand.header};
    const GridValueMap groupValues(cell.row, cell.column, gridObject());
    const RDGridObject::ShownCell shown(gridObject(), groupValues);

    for (WORD index = 0; index < design->getObjectCount(); ++index) {
        RDFieldObject& summary = *design->getObjectAt(index);
        const RDFieldDefinition* const field = summary.getFieldDefinition();
        const void* const value = field ? cell.getValueSlot(*field) : nullptr;
        if (!value) continue;
        const POINT offset = design->getObjectOffset(summary);
        const POINT corner{bodyOffset_.x + columnBand.along.begin + offset.x,
                           bodyOffset_.y + rowBand.along.begin + offset.y};
        const RECT bounds{corner.x, corner.y, corner.x + summary.getWidth(), corner.y + summary.getHeight()};
        arguments.cellBounds = &bounds;
        std::unique_ptr<PFFormattedReportObject> formatted;
        if (ErrorNumber error = formatGridField(summary, value, arguments, formatted)) return error;
        cellObjects_.push_back(
            {std::move(formatted),
             {piece_->lineOfBand(GridAxis::rows, row), piece_->lineOfBand(GridAxis::columns, column)}});
    }
    return errors::none;
}

ErrorNumber PFFormattedGridObject::formatHeading(const PFGridHeadingCell& cell, FormatArguments arguments,
                                                 std::unique_ptr<PFFormattedReportObject>& formatted) const {
    if (!cell.design) return errors::none;
    const bool isRow = cell.axis == GridAxis::rows;
    const GridValueMap groupValues(isRow ? cell.header : nullptr, isRow ? nullptr : cell.header,
                                   gridObject());
    const RDGridObject::ShownCell shown(gridObject(), groupValues);
    const RECT bounds = movedToCorner(cell.objectBounds, bodyOffset_);
    arguments.cellBounds = &bounds;
    if (cell.design->isTextObject()) {
        formatted = std::make_unique<PFFormattedTextObject>(static_cast<RDTextObject&>(*cell.design),
                                                            arguments.cursor);
        return formatted->format(arguments);
    }

    auto& design = static_cast<RDFieldObject&>(*cell.design);
    const RDFieldDefinition* const field = design.getFieldDefinition();
    CountedPtr<DSFieldDataValue> name;
    if (ErrorNumber error = cell.header->makeShownValue(gridObject(), design.getFieldFormat(), name))
        return error;
    // Leaves the heading empty if its field can't show a group's name: it may be a placeholder that was never
    // replaced.
    if (!name || !field ||
        (field->getKind() != FieldKind::groupName &&
         plainType(field->recordValueType()) != ValueType::string))
        return errors::none;
    const void* value = nullptr;
    if (ErrorNumber error = name->getValue(value)) return error;
    return formatGridField(design, value, arguments, formatted,
                           namedTypeOf(design, *cell.header->getGroup(gridObject())));
}

// --- Searching

bool PFFormattedGridObject::findText(const TextSearch& search, LONG& position) const {
    LONG number = 0;
    bool isFound = false;
    forEachObject([&](const PFFormattedReportObject& object) {
        if (!isFound && number >= position && object.showsText(search)) {
            position = number;
            isFound = true;
        }
        ++number;
    });
    return isFound;
}

const PFFormattedReportObject* PFFormattedGridObject::findObjectAt(POINT point) const {
    const POINT inside{point.x - getBounds().left, point.y - getBounds().top};
    const PFFormattedReportObject* found = nullptr;
    forEachObject([&](const PFFormattedReportObject& object) {
        if (!found && object.containsPoint(inside)) found = &object;
    });
    return found;
}

const PFGridHeadingCell* PFFormattedGridObject::findHeadingCellAt(POINT point) const {
    const POINT inside{point.x - getBounds().left, point.y - getBounds().top};
    for (std::size_t index = 0; index < headingObjects_.size(); ++index) {
        if (headingObjects_[index] && headingObjects_[index]->containsPoint(inside))
            return &piece_->headings[index];
    }
    return nullptr;
}

std::vector<const PFFormattedReportObject*> PFFormattedGridObject::collectObjectsOf(
    const RDReportObject& element) const {
    std::vector<const PFFormattedReportObject*> found;
    forEachObject([&](const PFFormattedReportObject& object) {
        if (&object.reportObject() == &element) found.push_back(&object);
    });
    return found;
}

}  // namespace varnock
