// Export as binary workbooks with typed cells. They are made from records and have no pages, so the options
// about pages don't apply. Totals are written as values.
#include <algorithm>
#include <cmath>
#include <map>

#include "kit/format_entries.h"
#include "kit/plain_values.h"
#include "kit/table_job.h"
#include "platform/base/exact_number.h"
#include "platform/printing/device_settings.h"
#include "platform/text/characters.h"
#include "workbook_format/tabular_form.h"
#include "workbook_format/value_formats.h"
#include "workbook_format/workbook.h"

namespace varnock::kit {

namespace {

enum FormatIndex : std::uint32_t {
    laidOut5 = 3,
    tabular5,
    laidOut7,
    tabular7,
    laidOut,
    tabular,
    asOptionsSay
};

constexpr ExportSheetOptions defaultOptions{0,     true, false, 720, false, 4, 1, false, false,
                                            false, true, {},    1,   0,     0, 1, {}};

// Returns the published code of the paper's size; 0 if it has none.
WORD paperCodeOf(const ExportReportRecord& report) {
    constexpr WORD lastCode = 118;
    constexpr LONG roundingTwips = 20;
    const auto [shorter, longer] = std::minmax(report.paperWidth, report.paperHeight);
    for (WORD code = 1; code <= lastCode; ++code) {
        const SIZE known = paperSizeInTwips(code);
        if (std::abs(known.cx - shorter) < roundingTwips && std::abs(known.cy - longer) < roundingTwips)
            return code;
    }
    return 0;
}

// Replaces all kinds of line ends by line feeds.
void useLineFeeds(std::u16string& text) {
    std::size_t length = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const bool isPair = text[i] == u'\r' && i + 1 < text.size() && text[i + 1] == u'\n';
        if (!isPair) text[length++] = text[i] == u'\r' ? u'\n' : text[i];
    }
    text.resize(length);
}

class SheetJob final : public TableJob {
public:
    SheetJob(const ExportReportRecord& report, std::uint32_t index, const void* given)
        : TableJob(report, {u"Workbook", u"application/vnd.ms-excel", u"xls"},
                   Options(given, defaultOptions)),
          wanted_(options.as<ExportSheetOptions>()),
          isTabular_(index == tabular5 || index == tabular7 || index == tabular || wanted_.useTabularFormat) {
    }

private:
    void start() override {
        columnWidths_ = widthsOf(designOf(report()));
        workbook_.emplace(columnWidths_);
    }
    // Fits all columns on one page, as in the report, unless they are so wide that nobody could read them.
    void end() override {
        const std::int64_t paper =
            std::int64_t{report().paperWidth} - report().leftMargin - report().rightMargin;
        const std::int64_t width = workbook_->widthOf(widestRow_);
        workbook_->writeTo(out(), {.paper = paperCodeOf(report()),
                                   .isLandscape = report().paperWidth > report().paperHeight,
                                   .isOnePageWide = width < paper * 3 / 2,
                                   .left = report().leftMargin,
                                   .right = report().rightMargin,
                                   .top = report().topMargin,
                                   .bottom = report().bottomMargin});
    }

    bool isNamed(const ExportAreaRecord& area) const {
        // The areas by the numbers that hosts use for their kinds.
        constexpr std::uint16_t codes[] = {exportDetails,     exportReportHeader, exportPageHeader,
                                           exportGroupHeader, exportDetails,      exportGroupFooter,
                                           exportDetails,     exportPageFooter,   exportReportFooter};
        if (area.code != codes[wanted_.areaKind < std::size(codes) ? wanted_.areaKind : 0]) return false;
        return (area.code != exportGroupHeader && area.code != exportGroupFooter) ||
               static_cast<const ExportGroupRecord*>(area.kindRecord)->level == wanted_.areaGroupNumber;
    }

    void layOut(const ExportReportRecord& ofReport, TableDesign& design) override {
        const bool isTable = isTabular_ && &ofReport == &report();
        if (isTable) table_ = TabularForm(design);
        for (TableDesign::Section& section : design.sections()) {
            if (isWanted(*section.area)) continue;
            section.rows.clear();
            section.blocks.clear();
        }
        if (!isTable) design.placeCells();
    }

    // Finds the columns that each object may use.
    void findRoom(const ExportReportRecord& ofReport) {
        const TableDesign& design = designOf(ofReport);
        for (const TableDesign::Section& section : design.sections()) {
            // Texts in the details take only one column, so that the rows can be sorted.
            const bool mayGrow = section.area->code != exportDetails;
            for (const auto& [objects, columns] : section.rows) {
                // A text with nothing beside it may reach beyond the table.
                std::size_t next = Workbook::columnsInSheet;
                for (std::size_t i = objects.size(); i-- > 0;) {
                    // Objects that take turns in a column have the same room.
                    if (i + 1 < objects.size() && columns[i] < columns[i + 1])
                        next = firstColumn() + columns[i + 1];
                    const bool growsLeft = mayGrow && isAlignedRight(*objects[i]);
                    places_[objects[i]] = {firstColumn() + columns[i],
                                           mayGrow && !growsLeft ? next : firstColumn() + columns[i] + 1,
                                           growsLeft};
                }
            }
        }
        // Stores the middle of each column, because an empty cell gets the colour of the box behind that
        // point. Columns to the left of a subreport get -1, which is outside all boxes.
        middlesOf_[&ofReport].assign(firstColumn(), -1);
        for (const ExportObjectRecord* column : design.columns()) {
            // Makes columns that exist only in subreports as wide as they are there.
            const std::size_t position = middlesOf_[&ofReport].size();
            if (!wanted_.useConstantColumnWidth && position + 1 >= columnWidths_.size())
                workbook_->widen(position, column->width);
            middlesOf_[&ofReport].push_back(std::int64_t{column->left} + column->width / 2);
        }
    }

    // Returns the objects that determine the widths of columns: those of the area that the options name, or
    // else of the table.
    ObjectRow columnsOf(const TableDesign& design) const {
        const TableDesign::Row* fullest = nullptr;
        for (const TableDesign::Section& section : design.sections()) {
            for (const TableDesign::Row& row : section.rows) {
                if (isNamed(*section.area) && (!fullest || row.objects.size() > fullest->objects.size()))
                    fullest = &row;
            }
        }
        ObjectRow columns = design.columns();
        for (std::size_t i = 0; fullest && i < fullest->objects.size(); ++i) {
            columns.resize(std::max(columns.size(), fullest->columns[i] + 1), fullest->objects[i]);
            columns[fullest->columns[i]] = fullest->objects[i];
        }
        return columns;
    }

    std::vector<LONG> widthsOf(const TableDesign& design) const {
        // Far wider than a column can be, but small enough that sums don't overflow.
        constexpr LONG widest = 1'000'000;
        if (wanted_.useConstantColumnWidth) {
            return {wanted_.constantColumnWidth > 0
                        ? static_cast<LONG>(std::min<double>(wanted_.constantColumnWidth, widest))
                        : 720};
        }
        const ObjectRow columns = columnsOf(design);
        std::vector<LONG> widths;
        for (const ExportObjectRecord* column : columns)
            widths.push_back(std::clamp(column->width, 0, widest));
        // Makes a column with nothing but a title narrower: the title extends over the columns beside it, and
        // the labels below need less room.
        constexpr LONG roomForALabel = 2880;
        if (columns.size() == 1 && columns[0]->kind == exportTextObject && !columns[0]->format->canGrow &&
            std::ranges::any_of(design.sections(), [](const auto& one) { return !one.blocks.empty(); }))
            widths[0] = std::min(widths[0], roomForALabel);
        // The last width applies to all further columns, which are those of cross-tabs.
        constexpr LONG roomForANumber = 1440;
        widths.push_back(roomForANumber);
        return widths;
    }

    bool isWanted(const ExportAreaRecord& area) const {
        if (table_.isTable(area)) return true;
        const bool mayHaveHeadings = isTabular_ ? table_.hasHeadings(area) : area.code == exportPageHeader;
        return mayHaveHeadings ? wanted_.hasColumnHeadings != 0 : !isTabular_;
    }
    void writeSection(AreaWalker& walker, const ExportAreaRecord& area, const ExportSectionRecord& section,
                      const ExportSectionOptionsRecord& sectionOptions) override {
        // Writes headings only once: the header of a group is repeated, but the headings in it are for the
        // whole table.
        if (table_.hasHeadings(section) && std::exchange(hasHeadings_, true)) return;
        TableJob::writeSection(walker, area, section, sectionOptions);
    }

    void beginRow(const RowOrigin& origin) override {
        const ExportSectionRecord& section = origin.section;
        if (std::exchange(section_, &section) != &section) {
            boxes_.clear();
            for (const ExportObjectRecord* object : std::span(section.objects, section.objectCount)) {
                if (object->kind == exportBoxObject) boxes_.push_back(object);
            }
        }
        if (!middlesOf_.contains(&origin.report)) findRoom(origin.report);
        middles_ = middlesOf_[&origin.report];
        sectionColour_ = origin.backColour;
        isRowOfGrid_ = false;
        gridColour_.reset();
        borderedObject_ = nullptr;
        services_ = nullptr;
        const bool isPageHeader = origin.area.code == exportPageHeader && &origin.report == &report();
        workbook_->beginRow(isPageHeader || table_.hasHeadings(origin.area));
    }
    void endRow() override {
        if (!isRowOfGrid_ && services_) colourUpTo(middles_.size());
        widestRow_ = std::max(widestRow_, workbook_->column());
    }
    // Fills the cells before `column`, so that a band of colour has no gaps. Cells after the table's columns
    // get the colour at `nextLeft`, where the next object begins.
    void colourUpTo(std::size_t column, std::int64_t nextLeft = 0) {
        for (std::size_t next = workbook_->column(); next < column; ++next) {
            CellLook look;
            const std::int64_t place = next < middles_.size() ? middles_[next] : nextLeft;
            look.background = colourOf(colourBehind(place, rowMiddle_));
            if (!look.background) continue;
            workbook_->skipTo(next);
            workbook_->addBlank(look);
        }
    }

    // Returns the colour of the filled box at this point, or else of the section, at the current record.
    COLORREF colourBehind(std::int64_t x, std::int64_t y) const {
        COLORREF colour = sectionColour_;
        for (const ExportObjectRecord* box : boxes_) {
            if (!covers(*box, x, y) || !services_->formatOf(*box).shown) continue;
            const COLORREF fill = services_->borderOf(*box).backColour;
            if (fill != noColour) colour = fill;
        }
        return colour;
    }
    static bool covers(const ExportObjectRecord& box, std::int64_t x, std::int64_t y) {
        const auto& ends = *static_cast<const ExportDrawingRecord*>(box.kindRecord);
        const bool endsHere = ends.start->section == ends.end->section;
        return x >= box.left && x < std::int64_t{box.left} + box.width && y >= box.top &&
               (!endsHere || y < std::int64_t{box.top} + box.height);
    }

    // Returns the colour behind a cell. As on pages, an object shows its own colour only if it has content.
    COLORREF backgroundOf(const TableCell& cell) {
        const bool isEmpty = !cell.text && !cell.value;
        const COLORREF own = isEmpty ? noColour : ownBorderOf(*cell.object).backColour;
        if (own != noColour) return own;
        if (!cell.grid) return colourBehind(*cell.object);
        if (cell.groupColour != noColour) return cell.groupColour;
        if (!gridColour_) {
            const COLORREF ofGrid = services_->borderOf(*cell.grid).backColour;
            gridColour_ = ofGrid != noColour ? ofGrid : colourBehind(*cell.grid);
        }
        return *gridColour_;
    }
    // Returns the object's border. Caches the last one, because most cells of a grid share their object's
    // record with the previous cell.
    const ExportBorderRecord& ownBorderOf(const ExportObjectRecord& object) {
        if (std::exchange(borderedObject_, &object) != &object) ownBorder_ = services_->borderOf(object);
        return ownBorder_;
    }
    bool isFramed(const ExportObjectRecord& object) {
        return ownBorderOf(object).backColour != noColour || cellLines::of(ownBorder_);
    }
    COLORREF colourBehind(const ExportObjectRecord& object) const {
        return colourBehind(std::int64_t{object.left} + object.width / 2, rowMiddle_);
    }

    void writeCell(const Services& services, const TableCell& cell) override {
        services_ = &services;
        const ExportObjectRecord& placed = cell.grid ? *cell.grid : *cell.object;
        rowMiddle_ = std::int64_t{placed.top} + placed.height / 2;
        if (cell.text) takeText(services, cell);
        if (const auto own = places_.find(cell.object); own != places_.end()) {
            const std::size_t first =
                cell.text ? firstColumnOf(services, *cell.object, own->second) : own->second.column;
            colourUpTo(first, placed.left);
            workbook_->skipTo(first);
        }
        if (cell.grid) isRowOfGrid_ = true;
        CellLook look;
        look.background = colourOf(backgroundOf(cell));
        if (!cell.text && !cell.value) return workbook_->addBlank(look);
        if (cell.grid) {
            makeRoomInGrid(services, *cell.object, cell.text.has_value());
        } else {
            look.lines = cellLines::of(ownBorderOf(*cell.object));
            look.lineColour = ownBorder_.borderColour;
        }
        look.font = &services.fontOf(*cell.object);
        look.alignment = cell.object->format->alignment;
        // On pages, only numbers are right-aligned by default, but a workbook would also align dates at the
        // right.
        if (look.alignment == exportAlignDefault && cell.value && !isNumber(cell.valueType()))
            look.alignment = exportAlignLeft;
        if (cell.text) {
            const Room room = roomFor(*cell.object);
            look.wraps = mayWrap(services, *cell.object, room.isWide);
            look.rightToLeft = isReadFromRight(text_);
            // By default, a workbook would align text that is read from the right at the right.
            if (look.rightToLeft && look.alignment == exportAlignDefault) look.alignment = exportAlignLeft;
            workbook_->addText(text_, look, look.wraps ? room.columns : 1,
                               !cell.grid && isFramed(*cell.object) ? columnsBehind(*cell.object) : 1);
        } else if (cell.valueType() == exportBoolean) {
            std::u16string& words = truthFormats_[services.valueFormatsOf(*cell.field).boolean->outputType];
            if (words.empty()) words = truthFormatOf(services, *cell.field);
            look.numberFormat = words;
            workbook_->addNumber(truthOf(cell.value), look);
        } else if (!addAsNumber(services, cell, look)) {
            text_.clear();
            appendShown(text_, services.shown(*cell.field, cell.value));
            look.rightToLeft = isReadFromRight(text_);
            workbook_->addText(text_, look);
        }
    }

    void takeText(const Services& services, const TableCell& cell) {
        const ObjectRow* const lines = table_.linesOf(*cell.object);
        if (!lines) {
            text_ = *cell.text;
            return useLineFeeds(text_);
        }
        text_.clear();
        for (const ExportObjectRecord* line : *lines) {
            if (!services.formatOf(*line).shown) continue;
            if (!text_.empty()) text_ += u'\n';
            if (line == cell.object) {
                text_ += *cell.text;
            } else {
                appendRuns(text_, services.textOf(*static_cast<const ExportTextRecord*>(line->kindRecord)));
            }
        }
        useLineFeeds(text_);
    }

    // Makes columns that only grids have as wide as on paper, if their cells need it.
    void makeRoomInGrid(const Services& services, const ExportObjectRecord& object, bool isText) {
        const std::size_t column = workbook_->column();
        if (wanted_.useConstantColumnWidth || column + 1 < columnWidths_.size()) return;
        if (!isText || workbook_->linesIn(text_, services.fontOf(object), column, column + 1) > 1)
            workbook_->widen(column, object.width);
    }

    // The columns of an object. Cells of grids have none, and simply follow one another.
    struct Place {
        std::size_t column;
        std::size_t next;  // the column after the object's last one
        bool growsLeft;
    };

    struct Room {
        std::size_t columns = 1;
        bool isWide = false;  // wide enough to wrap text: at least half as wide as the object is on paper
    };
    // Returns the room from the next cell up to the object beside this one.
    Room roomFor(const ExportObjectRecord& object) const {
        const auto own = places_.find(&object);
        if (wanted_.useConstantColumnWidth || own == places_.end()) return {};
        // Counts from the cell that is written next. It is after the object's first column if another object
        // of the row has already been written there.
        const std::size_t first = workbook_->column();
        const auto& [column, next, growsLeft] = own->second;
        std::size_t end = first + 1;
        std::int64_t width = widthOf(first);
        while ((width < object.width || growsLeft) && end < next) width += widthOf(end++);
        return {end - first, width >= object.width / 2};
    }
    // Returns the number of columns that the object covers on paper, counted from the column of the cell to
    // be written next.
    std::size_t columnsBehind(const ExportObjectRecord& object) const {
        const auto own = places_.find(&object);
        const std::size_t first = workbook_->column();
        const std::size_t end = own == places_.end() ? 0 : std::min(own->second.next, middles_.size());
        std::size_t count = 1;
        while (first + count < end && middles_[first + count] < std::int64_t{object.left} + object.width)
            ++count;
        return count;
    }
    LONG widthOf(std::size_t column) const {
        return columnWidths_[std::min(column, columnWidths_.size() - 1)];
    }

    // Returns the column in which a text begins. A right-aligned text that wraps, or that has a frame or
    // colour, also covers columns to its left, as far as its object does on paper.
    std::size_t firstColumnOf(const Services& services, const ExportObjectRecord& object,
                              const Place& place) {
        if (!place.growsLeft) return place.column;
        std::size_t first = place.column;
        if (object.format->alignment == exportAlignRight && first < middles_.size() && isFramed(object)) {
            while (first > workbook_->column() && middles_[first - 1] > object.left) --first;
            if (workbook_->linesIn(text_, services.fontOf(object), first, place.column + 1) == 1)
                return first;
            first = place.column;
        }
        if (wanted_.useConstantColumnWidth) return first;
        std::int64_t width = widthOf(first);
        while (width < object.width && first > workbook_->column()) width += widthOf(--first);
        const bool breaks = mayWrap(services, object, width >= object.width) &&
                            workbook_->linesIn(text_, services.fontOf(object), first, place.column + 1) > 1;
        return breaks ? first : place.column;
    }

    // Whether a text may wrap: always if it has line breaks, or else if it has room and its object can show
    // several lines.
    bool mayWrap(const Services& services, const ExportObjectRecord& object, bool hasRoom) const {
        if (text_.find(u'\n') != text_.npos) return true;
        const ExportObjectFormatRecord& format = services.formatOf(object);
        return hasRoom && format.rotation == 0 &&
               (format.canGrow || object.height > services.fontOf(object).sizeInTwips * 7 / 4);
    }

    // Returns false if the value has to be written as text.
    bool addAsNumber(const Services& services, const TableCell& cell, CellLook look) {
        const ExportRecordBlock& formats = services.valueFormatsOf(*cell.field);
        double number = 0;
        std::u16string ofMoment;
        if (isNumber(cell.valueType())) {
            number = numberOf(cell.valueType(), cell.value);
            if (!std::isfinite(number)) return false;
            number = roundedForSheet(number, *formats.number);
            if (formats.number->displayReverseSign) number = -number;
            if (isPercentage(*formats.number)) number = roundToExactDigits(number / 100);
            look.numberFormat = numberFormats_.of(*cell.field, *formats.number);
        } else {
            // Sheets count days from the end of 1899, and miscount those before March 1900.
            constexpr std::int32_t dayZero = 2'415'018;
            const auto [day, seconds] = momentOf(cell.valueType(), cell.value);
            if (wanted_.convertDateToString || (day ? *day - dayZero < 61 : !seconds)) return false;
            number = (day ? *day - dayZero : 0) + seconds.value_or(0) / 86400.0;
            const DateForm none;
            ofMoment =
                momentFormatOf(cell.valueType(), {day, seconds}, formats,
                               day ? dateForms_.of(services, *cell.field, cell.valueType(), formats) : none);
            if (ofMoment.empty()) return false;
            look.numberFormat = ofMoment;
        }
        workbook_->addNumber(number, look);
        return true;
    }

    static std::optional<COLORREF> colourOf(COLORREF colour) {
        return colour == noColour ? std::nullopt : std::optional(colour);
    }

    const ExportSheetOptions& wanted_;
    const bool isTabular_;
    TabularForm table_;
    bool hasHeadings_ = false;
    std::optional<Workbook> workbook_;
    std::unordered_map<const ExportObjectRecord*, Place> places_;
    std::u16string text_;
    std::map<std::uint16_t, std::u16string> truthFormats_;  // by the choice of words, such as yes and no
    NumberFormats numberFormats_;
    DateForms dateForms_;
    std::vector<LONG> columnWidths_;
    // The middles of each report's columns, from the left edge of the page or subreport.
    std::unordered_map<const ExportReportRecord*, std::vector<std::int64_t>> middlesOf_;
    // The state of the current row.
    std::span<const std::int64_t> middles_;
    const ExportSectionRecord* section_ = nullptr;
    ObjectRow boxes_;
    COLORREF sectionColour_ = noColour;
    bool isRowOfGrid_ = false;
    std::optional<COLORREF> gridColour_;  // for cells whose groups have no colour
    const ExportObjectRecord* borderedObject_ = nullptr;
    ExportBorderRecord ownBorder_{};
    const Services* services_ = nullptr;
    std::int64_t rowMiddle_ = 0;
    std::size_t widestRow_ = 0;
};

// The older formats write the same file, because today's spreadsheets don't need different ones.
constexpr ExportFormat sheet5 = formatEntry(u"Excel 5.0 (XLS)", laidOut5, exportKindRecords);
constexpr ExportFormat tabularSheet5 = formatEntry(u"Excel 5.0 (XLS), tabular", tabular5, exportKindRecords);
constexpr ExportFormat sheet7 = formatEntry(u"Excel 7.0 (XLS)", laidOut7, exportKindRecords);
constexpr ExportFormat tabularSheet7 = formatEntry(u"Excel 7.0 (XLS), tabular", tabular7, exportKindRecords);
constexpr ExportFormat plainSheet = formatEntry(u"Excel 8.0 (XLS)", laidOut, exportKindRecords);
constexpr ExportFormat tabularSheet = formatEntry(u"Excel 8.0 (XLS), tabular", tabular, exportKindRecords);
constexpr ExportFormat newerSheet = formatEntry(u"Excel 97 (XLS)", asOptionsSay, exportKindRecords);
constexpr const ExportFormat* formats[] = {&sheet5,     &tabularSheet5, &sheet7,    &tabularSheet7,
                                           &plainSheet, &tabularSheet,  &newerSheet};

}  // namespace

const FormatModule formatModule{0x0806, formats,
                                [](const ExportReportRecord& report, std::uint32_t index,
                                   const void* options) -> std::unique_ptr<FormatJob> {
                                    return std::make_unique<SheetJob>(report, index, options);
                                }};

}  // namespace varnock::kit
