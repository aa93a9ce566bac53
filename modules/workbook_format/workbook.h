// A workbook that is filled row by row. Its cells are first written to a temporary file, because the tables
// that they refer to come before them in the workbook.
#pragma once

#include "kit/output.h"
#include "workbook_format/cell_lines.h"
#include "workbook_format/cell_styles.h"

namespace varnock::kit {

// How the sheets are printed. Margins are in twips.
struct SheetPage {
    WORD paper = 0;  // the code of its size, as in device settings
    bool isLandscape = false;
    bool isOnePageWide = false;
    LONG left = 0, right = 0, top = 0, bottom = 0;
};

// A binary workbook with texts and numbers, but no formulas.
class Workbook {
public:
    static constexpr WORD columnsInSheet = 256;

    // Widths are in twips. The last one applies to all further columns.
    explicit Workbook(std::vector<LONG> columnWidths);

    // Begins a row, if necessary on a new sheet. A new sheet begins with the rows of the first one that are
    // headings.
    void beginRow(bool isHeading = false);
    // Widens a column, for cells to come and for those that were already added.
    void widen(std::size_t column, LONG width);
    // Returns the width of the first `columns` columns.
    LONG widthOf(std::size_t columns) const { return roomIn(0, columns); }
    // Moves forward to the column, but never back.
    void skipTo(std::size_t column);
    // Returns the column of the next cell.
    std::size_t column() const noexcept { return column_; }
    // Adds a cell in the next column, as do `addText` and `addBlank`.
    void addNumber(double number, const CellLook& look);
    // Returns the number of lines that the text takes between these columns.
    std::int64_t linesIn(TextView text, const ExportFontRecord& font, std::size_t first, std::size_t end) {
        return lines_.count(text, &font, roomIn(first, end));
    }
    // Ends the text with "…" if it is longer than a cell allows. A text that wraps may take the room of
    // several `columns`, whose cells are merged; the next cell comes after them. The colour and the lines of
    // the look apply to all `covered` cells.
    void addText(TextView text, CellLook look, std::size_t columns = 1, std::size_t covered = 1);
    void addBlank(const CellLook& look);

    void writeTo(Output& out, const SheetPage& page);

private:
    struct MergedCells {
        WORD row, first, last;
    };
    struct Sheet {
        DWORD rowCount = 0;
        WORD columnCount = 0;
        std::uint64_t cellBytes = 0;
        std::vector<MergedCells> merged;
    };
    struct Heading {
        std::string cells;
        WORD columnCount;
        std::vector<MergedCells> merged;
    };

    template <class Fill>
    void addCell(WORD type, const CellLook& look, Fill fill);
    LONG roomIn(std::size_t first, std::size_t end) const;
    void makeRoomFor(const CellLook& look, std::int64_t lines, TextView text = {});
    void endRow();
    void keepHeading();
    void beginSheet();
    void flushCells();
    std::string globals(const std::vector<std::uint64_t>& sheetPlaces) const;
    void appendSharedStrings(std::string& bytes) const;
    std::string headOf(const Sheet& sheet, const SheetPage& page) const;
    static std::string tailOf(const Sheet& sheet, bool isFirst);

    std::vector<LONG> columnWidths_;
    CellStyles styles_;
    CellLines lines_;
    std::vector<std::u16string> sharedStrings_;  // texts that are too long for a cell's own record
    std::vector<Sheet> sheets_{1};
    std::vector<Heading> headings_;
    bool isHeading_ = false;
    WORD column_ = 0;
    WORD rowHeight_ = 0;  // in twips; 0 for the default height
    std::size_t rowStart_ = 0;
    std::string cells_;
    ReplacementFile cellFile_;
};

}  // namespace varnock::kit
