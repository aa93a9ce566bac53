#include "kit/table_job.h"

#include <algorithm>
#include <numeric>

#include "kit/plain_values.h"

namespace varnock::kit {

namespace {

// Converts a grid's cells, which come as a table of rows, columns and summaries, to the rows that the grid
// shows.
class GridReader {
public:
    GridReader(const ExportObjectRecord& object, const ExportGridCellTable& table)
        : object_(object),
          grid_(*static_cast<const ExportGridRecord*>(object.kindRecord)),
          labels_(table.headingElements, grid_.hasHeading ? table.headingElementCount : 0),
          rows_(table.rows, table.rowCount),
          summaries_(std::max<std::size_t>(grid_.summaryCount, 1)),
          headerRows_(std::max(grid_.columnGroupCount - 1, 1)),
          headerColumns_(std::max(grid_.rowGroupCount - 1, 1)),
          isStacked_(grid_.summaryArrangement == exportSummariesStacked),
          hasLabelColumn_(grid_.showSummaryLabels && isStacked_),
          firstDataColumn_(hasLabelColumn_ ? headerColumns_ + 1 : headerColumns_),
          firstDataRow_(headerRows_ +
                        (grid_.showSummaryLabels && grid_.summaryArrangement == exportSummariesSideBySide)) {
        for (std::size_t column = firstDataColumn_; column < table.columnCount; ++column) {
            if (!rows_[0]->cells[column]->hidden) dataColumns_.push_back(column);
        }
    }

    std::vector<std::vector<TableCell>> read() {
        for (const ExportGridHeadingElementsRecord* labels : labels_) addLabels(*labels);
        for (std::size_t row = 0; row < rows_.size(); ++row) {
            if (row < headerRows_ ? !showsLabels(false, row) : rows_[row]->hidden != 0) continue;
            const bool isData = row >= firstDataRow_;
            for (std::size_t summary = 0; summary < (isData && isStacked_ ? summaries_ : 1); ++summary)
                addRow(row, summary);
        }
        return std::move(read_);
    }

private:
    TableCell emptyCell(std::uint32_t groupColour = noColour) const {
        return {.grid = &object_, .groupColour = groupColour};
    }
    // Returns the text that the cell shows in place of its content; null unless it has a formula for that.
    static ExportText displayStringOf(const ExportGridCellRecord& cell) {
        const ExportObjectFormatRecord& format = *cell.object->format;
        return format.displayStringFormula ? format.displayString : nullptr;
    }
    TableCell labelCell(const ExportGridCellRecord* cell, std::uint32_t groupColour) const {
        TableCell made = emptyCell(groupColour);
        if (!cell || !cell->content || !cell->object->format->shown) return made;
        made.object = cell->object;
        const ExportText displayString = displayStringOf(*cell);
        made.text = displayString ? displayString : static_cast<ExportText>(cell->content);
        return made;
    }
    TableCell valueCell(const ExportGridCellRecord* cell, std::uint32_t groupColour) const {
        TableCell made = emptyCell(groupColour);
        if (!cell || cell->hidden || !cell->object || !cell->object->format->shown || !cell->content)
            return made;
        made.object = cell->object;
        made.field = static_cast<const ExportFieldValueRecord*>(cell->object->kindRecord);
        if (isText(made.valueType())) {
            made.text = static_cast<ExportText>(cell->content);
        } else {
            made.value = cell->content;
        }
        if (const ExportText displayString = displayStringOf(*cell)) made.text = displayString;
        return made;
    }
    const ExportGridCellRecord* slot(std::size_t row, std::size_t column, std::size_t summary = 0) const {
        return rows_[row]->cells[row < headerRows_ ? column : column * summaries_ + summary];
    }

    std::uint16_t levelOf(bool isRow, std::size_t line) const {
        return isRow ? rows_[line]->level : rows_[0]->cells[line]->level;
    }
    std::uint32_t colourOf(bool isRow, std::size_t line) const {
        const std::size_t level = levelOf(isRow, line);
        const std::size_t group = grid_.isOlapGrid ? level + 1 : level;
        return (isRow ? grid_.rowGroups : grid_.columnGroups)[group]->colour;
    }
    // Returns the colour of a value's groups: that of its column or, if the column has none, that of its row.
    // In the row of grand totals, the row's colour comes first.
    std::uint32_t colourAt(std::size_t row, std::size_t column) const {
        const std::uint32_t ofRow = colourOf(true, row);
        const std::uint32_t ofColumn = colourOf(false, column);
        const bool isOnlyRowTotal =
            !grid_.isOlapGrid && levelOf(true, row) == 0 && levelOf(false, column) != 0;
        return ofColumn == noColour || (isOnlyRowTotal && ofRow != noColour) ? ofRow : ofColumn;
    }

    // Returns the header of a row or column. It is stored only in the first or last row or column of its
    // group, but spans all of them.
    const ExportGridCellRecord* findHeader(bool ofRow, std::size_t line, std::size_t depth) const {
        const auto headerAt = [&](std::size_t at, std::size_t deep) {
            const ExportGridCellRecord* cell = ofRow ? slot(at, deep) : slot(deep, at);
            return cell && cell->object ? cell : nullptr;
        };
        const auto edgesOf = [ofRow](const ExportGridCellRecord& cell) {
            const std::int64_t start = ofRow ? cell.top : cell.left;
            return std::pair(start, start + (ofRow ? cell.height : cell.width));
        };
        const ExportGridCellRecord* innermost = nullptr;
        for (std::size_t deep = ofRow ? headerColumns_ : headerRows_; !innermost && deep-- > depth;)
            innermost = headerAt(line, deep);
        if (!innermost) return nullptr;
        const std::int64_t middle = std::midpoint(edgesOf(*innermost).first, edgesOf(*innermost).second);

        const std::size_t first = ofRow ? firstDataRow_ : firstDataColumn_;
        const std::size_t end = ofRow ? rows_.size() : rows_[0]->cellCount;
        const bool totalsFirst = ofRow ? grid_.rowTotalsFirst : grid_.columnTotalsFirst;
        for (; line >= first && line < end; line += totalsFirst ? -1 : 1) {
            if (const ExportGridCellRecord* header = headerAt(line, depth)) {
                const auto [start, finish] = edgesOf(*header);
                return middle >= start && middle <= finish ? header : nullptr;
            }
        }
        return nullptr;
    }

    // Whether groups at this depth show their labels. The innermost group always does.
    bool showsLabels(bool ofRow, std::size_t depth) const {
        if (depth + 1 == (ofRow ? headerColumns_ : headerRows_)) return true;
        return !(ofRow ? grid_.rowGroups : grid_.columnGroups)[depth + 1]->suppressLabel;
    }
    // Returns the header at `depth` as a cell. If there is none, and the group outside it hides its labels,
    // returns the label of that group's total instead.
    TableCell headerCell(bool ofRow, std::size_t line, std::size_t depth) const {
        const ExportGridCellRecord* header = findHeader(ofRow, line, depth);
        while (!header && depth > 0 && !showsLabels(ofRow, depth - 1)) {
            header = findHeader(ofRow, line, --depth);
            if (header && header->object->kind != exportTextObject) return emptyCell(colourOf(ofRow, line));
        }
        return labelCell(header, header ? header->object->border->backColour : colourOf(ofRow, line));
    }

    // Adds the labels that tell which slice of its cube an OLAP grid shows.
    void addLabels(const ExportGridHeadingElementsRecord& labels) {
        std::vector<TableCell>& cells = read_.emplace_back();
        for (const ExportObjectRecord* label : std::span(labels.parts, labels.partCount)) {
            const auto& text = *static_cast<const ExportTextRecord*>(label->kindRecord);
            if (text.paragraphCount == 0 || text.paragraphs[0]->elementCount == 0) continue;
            const auto& run =
                *static_cast<const ExportTextRunRecord*>(text.paragraphs[0]->elements[0]->element);
            cells.push_back({.object = label, .text = run.text, .grid = &object_});
        }
    }

    void addRow(std::size_t row, std::size_t summary) {
        std::vector<TableCell>& cells = read_.emplace_back();
        for (std::size_t depth = 0; depth < headerColumns_; ++depth) {
            if (!showsLabels(true, depth)) continue;
            cells.push_back(row < firstDataRow_ ? emptyCell() : headerCell(true, row, depth));
        }
        if (hasLabelColumn_)
            cells.push_back(row < firstDataRow_
                                ? emptyCell()
                                : labelCell(slot(row, headerColumns_, summary), colourOf(true, row)));
        for (const std::size_t column : dataColumns_) {
            for (std::size_t beside = 0; beside < (isStacked_ ? 1 : summaries_); ++beside) {
                if (row < headerRows_) {
                    cells.push_back(headerCell(false, column, row));
                } else {
                    const ExportGridCellRecord* cell = slot(row, column, summary + beside);
                    cells.push_back(row < firstDataRow_ ? labelCell(cell, colourOf(false, column))
                                                        : valueCell(cell, colourAt(row, column)));
                }
            }
        }
    }

    const ExportObjectRecord& object_;
    const ExportGridRecord& grid_;
    const std::span<const ExportGridHeadingElementsRecord* const> labels_;
    const std::span<const ExportGridRowRecord* const> rows_;
    const std::size_t summaries_;
    const std::size_t headerRows_;
    const std::size_t headerColumns_;
    const bool isStacked_;
    const bool hasLabelColumn_;
    const std::size_t firstDataColumn_;
    const std::size_t firstDataRow_;
    std::vector<std::size_t> dataColumns_;
    std::vector<std::vector<TableCell>> read_;
};

}  // namespace

std::vector<std::vector<TableCell>> rowsOfGrid(const ExportObjectRecord& grid,
                                               const ExportGridCellTable& table) {
    return GridReader(grid, table).read();
}

const TableDesign& TableJob::designOf(const ExportReportRecord& report) {
    const auto [known, isNew] = designs_.try_emplace(&report, report);
    if (isNew) layOut(report, known->second);
    return known->second;
}

std::optional<TableCell> TableJob::cellOf(const Services& services, const ExportObjectRecord& object) {
    TableCell cell;
    cell.object = &object;
    if (isListInPlace(object)) return cell;
    if (!services.formatOf(object).shown) return std::nullopt;
    if (object.kind == exportBlobObject) return cell;
    text_.clear();
    if (object.kind == exportFieldObject) {
        cell.field = static_cast<const ExportFieldValueRecord*>(object.kindRecord);
        cell.value = services.valueOf(*cell.field);
        // If a formula shows a text in place of the value, leaves out the value: the formula may be there to
        // hide it.
        if (const ExportText text = cell.value ? services.displayStringOf(object) : nullptr)
            return TableCell{.object = &object, .text = text};
        if (!cell.value || !isText(cell.valueType())) return cell;
        const auto text = static_cast<ExportText>(std::exchange(cell.value, nullptr));
        const ExportStringFormatRecord& format = *cell.field->formats->string;
        cell.text =
            format.textFormat || format.textFormatFormula ? services.shown(*cell.field, text).text : text;
        return cell;
    }
    if (object.kind == exportTextObject) {
        appendRuns(text_, services.textOf(*static_cast<const ExportTextRecord*>(object.kindRecord)));
    } else if (ExportText caption = nullptr;
               services.table().getSubreportName(services.table().context, &object, &caption) == exportDone) {
        text_ = caption;
    }
    cell.text = text_;
    return cell;
}

void TableJob::writeSection(AreaWalker& walker, const ExportAreaRecord& area,
                            const ExportSectionRecord& section,
                            const ExportSectionOptionsRecord& sectionOptions) {
    const Services& services = walker.services();
    const TableDesign::Section* plan = designOf(walker.report()).find(section);
    if (!plan) return;
    // Copies the colour, because a subreport overwrites the options when it requests those of its own
    // sections.
    RowOrigin origin{walker.report(), area, section, sectionOptions.backColour};
    const auto isBlank = [&](const ExportObjectRecord* object) {
        const std::optional<TableCell> cell = cellOf(services, *object);
        return !cell || (!cell->value && cell->text.value_or(u"").find_first_not_of(u' ') == TextView::npos);
    };
    const auto isBlankRow = [&](const TableDesign::Row& row) {
        return std::ranges::all_of(row.objects, isBlank);
    };
    const bool isSuppressed = sectionOptions.suppressIfBlank && std::ranges::all_of(plan->rows, isBlankRow);
    for (const auto& [objects, columns] :
         isSuppressed ? std::span<const TableDesign::Row>() : std::span(plan->rows)) {
        origin.cellCount = columns.size();
        origin.width = firstColumn_ + columns.back() + 1;
        beginRow(origin);
        for (std::size_t i = 0; i < objects.size(); ++i) {
            std::optional<TableCell> cell = cellOf(services, *objects[i]);
            if (!cell) continue;
            cell->column = firstColumn_ + columns[i];
            writeCell(services, *cell);
        }
        endRow();
    }
    origin.cellCount = origin.width = 0;
    for (const ExportObjectRecord* object : plan->blocks) {
        if (!services.formatOf(*object).shown) continue;
        if (object->kind == exportSubreportObject) {
            const std::size_t outer = firstColumn_;
            firstColumn_ += plan->firstColumnOf(*object);
            walker.walkSubreport(*static_cast<const ExportSubreportRecord*>(object->kindRecord));
            firstColumn_ = outer;
            continue;
        }
        const auto& grid = *static_cast<const ExportGridRecord*>(object->kindRecord);
        const ExportGridCellTable* table = services.cellsOf(grid);
        if (!table) continue;
        for (const std::vector<TableCell>& row : rowsOfGrid(*object, *table)) {
            beginRow(origin);
            for (const TableCell& cell : row) writeCell(services, cell);
            endRow();
        }
    }
}

}  // namespace varnock::kit
