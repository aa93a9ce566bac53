// The lines in and around a grid.
#pragma once

#include <array>

#include "foundation/errors/error_number.h"

namespace varnock {

class RecordFields;
class TslvStream;

// The numbers of the lines, as stored in files.
namespace grid_line {
inline constexpr WORD betweenRowHeaderLevels = 0;
inline constexpr WORD betweenRowHeaders = 1;
inline constexpr WORD rowHeadersTop = 2;
inline constexpr WORD rowHeadersBottom = 3;
inline constexpr WORD rowHeadersLeft = 4;
inline constexpr WORD rowHeadersRight = 5;
inline constexpr WORD betweenColumnHeaders = 6;
inline constexpr WORD betweenColumnHeaderLevels = 7;
inline constexpr WORD columnHeadersTop = 8;
inline constexpr WORD columnHeadersBottom = 9;
inline constexpr WORD columnHeadersLeft = 10;
inline constexpr WORD columnHeadersRight = 11;
inline constexpr WORD betweenColumns = 12;
inline constexpr WORD betweenRows = 13;
inline constexpr WORD cellsBottom = 14;
inline constexpr WORD cellsRight = 15;
// The first of four lines: two beside the column of the grand totals, then two beside their row.
inline constexpr WORD firstOfGrandTotals = 16;
inline constexpr WORD count = 20;
}  // namespace grid_line

struct GridLine {
    static constexpr DWORD solid = 1;
    static constexpr DWORD dashed = 3;
    static constexpr DWORD dotted = 4;
    static constexpr LONG widest = 360;

    // Makes lines with a width solid: only hairlines, whose width is 0, can have another style.
    void setWidth(LONG twips) noexcept;
    ErrorNumber writePageRecord(TslvStream& stream) const;
    friend bool operator==(const GridLine&, const GridLine&) = default;

    LONG width = 0;
    DWORD style = solid;
    COLORREF colour = 0;
    bool shown = true;
};

// All lines of a grid. A line has the same width as the lines that continue it in other parts of the grid.
class GridLineSet {
public:
    GridLineSet();

    const GridLine& operator[](WORD line) const noexcept { return lines_[line]; }
    auto begin() const noexcept { return lines_.begin(); }
    auto end() const noexcept { return lines_.end(); }

    // Returns the room that the line takes: its width if it or a line that continues it is shown, otherwise
    // 0.
    LONG getUsedWidth(WORD line) const noexcept;
    void setWidth(WORD line, LONG twips) noexcept;
    bool isShown(WORD line) const noexcept { return lines_[line].shown; }
    // Shows or hides the line. The two lines inside the headers of an axis change together.
    void setShown(WORD line, bool shown) noexcept;
    void setLook(WORD line, DWORD style, COLORREF colour) noexcept;
    void swapRowsAndColumns() noexcept;

    void fields(RecordFields& record);
    static constexpr WORD firstTag = 323;

private:
    std::array<GridLine, grid_line::count> lines_;
};

}  // namespace varnock
