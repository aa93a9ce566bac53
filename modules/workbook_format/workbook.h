// A workbook that is filled row by row. Its cells wait in a temporary file, since the tables that they refer
// to come before them.
#pragma once

#include "kit/output.h"
#include "workbook_format/cell_lines.h"
#include "workbook_format/cell_styles.h"

namespace varnock::kit {

// How the sheets are printed. Margins are in twips.
struct SheetPage {
    WORD paper = 0;  // as device settings number them
    bool isLandscape = false;
    bool isOnePageWide = false;
    LONG left = 0, right = 0, top = 0, bottom = 0;
};

// No cell is ever a formula.
class Workbook {
public:
    static constexpr WORD columnsInSheet = 256;

    // In twips; the last one holds for all further columns.
    explicit Workbook(std::vector<LONG> columnWidths);

    // A full sheet is followed by a new one, which begins with the rows of the first that are headings.
    void beginRow(bool isHeading = false);
    // For cells to come, and those that are there already.
    void widen(std::size_t column, LONG width);
    // Of that many columns.
    LONG widthOf(std::size_t columns) const { return roomIn(0, columns); }
    // Never back.
    void skipTo(std::size_t column);
    // Where the next cell goes.
    std::size_t column() const noexcept { return column_; }
    // Each goes into the next column.
    void addNumber(double number, const CellLook& look);
    // How many the text takes between these columns.
    std::int64_t linesIn(TextView text, const ExportFontRecord& font, std::size_t first, std::size_t end) {
        return lines_.count(text, &font, roomIn(first, end));
    }
    // What is longer than a cell may be ends with "…". A text that wraps may take the room of several
    // columns, whose cells become one; the next cell goes behind them. The colour and the lines of the look
    // are those of all cells that are `covered`.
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
    std::vector<std::u16string> sharedStrings_;  // those that are too long for a cell's own record
    std::vector<Sheet> sheets_{1};
    std::vector<Heading> headings_;
    bool isHeading_ = false;
    WORD column_ = 0;
    WORD rowHeight_ = 0;  // in twips; 0 for the usual one
    std::size_t rowStart_ = 0;
    std::string cells_;
    ReplacementFile cellFile_;
};

}  // namespace varnock::kit
