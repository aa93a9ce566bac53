// The content of page data: items with their places on the paper. Lengths are in twips.
#pragma once

#include <memory>
#include <optional>
#include <span>

#include "platform/memory/kept_blocks.h"
#include "platform/text/string.h"

namespace varnock::kit {

constexpr RECT movedBy(const RECT& rect, POINT by) {
    return {rect.left + by.x, rect.top + by.y, rect.right + by.x, rect.bottom + by.y};
}

struct PageFont {
    CString face;
    BYTE pitchAndFamily = 0;
    LONG size = 0;
    LONG lineHeight = 0;
    LONG weight = 400;
    bool italic = false;
    bool underline = false;
    bool strikeOut = false;
    COLORREF colour = 0;

    friend auto operator<=>(const PageFont&, const PageFont&) = default;
};

enum class PageAlignment : LONG { standard, left, centre, right, justified, decimal };

struct PageTextLine {
    struct Run {
        const PageFont* font = nullptr;  // never null
        TextView text;
        // If this isn't 0, each letter is centred in a cell of this width, together with its accents.
        LONG spacing = 0;
        bool rightToLeft = false;
        std::span<const std::size_t> letterStarts;
    };
    // The part of a line between two tabs. After a tab, it is aligned at `position`, which is measured from
    // where the line begins.
    struct Piece {
        std::optional<LONG> position;
        PageAlignment alignment = PageAlignment::left;
        std::span<const Run> runs;  // in reading order
        // The run and the offset of the decimal point, or of the character that is aligned in its place.
        std::size_t decimalRun = 0;
        std::size_t decimalOffset = 0;
    };

    // Measured from the top of the whole text. An item may show only a part of the text: see
    // `PageItem::topOf`.
    LONG top = 0;
    LONG height = 0;
    LONG width = 0;  // includes tabs; not set for field values, which have no tabs
    // The distance by which exact line spacing moves the letters down; negative if it moves them up.
    LONG drop = 0;
    LONG leftIndent = 0;
    LONG rightIndent = 0;
    PageAlignment alignment = PageAlignment::left;
    bool rightToLeft = false;
    bool endsParagraph = true;
    // Whether the line begins a paragraph of the design. A line after a break in a field's value doesn't.
    bool beginsDesignedParagraph = true;
    // The length of a currency symbol that is at the left edge, away from the rest of the number.
    std::size_t symbolLength = 0;
    // Signs that other numbers of the column show, such as brackets. This number leaves room for them, so
    // that its digits are below those of the others.
    TextView hiddenBefore = {}, hiddenBehind = {};
    std::span<const Piece> pieces;

    // Returns the indent at the edge where the line begins.
    LONG& firstIndent() { return rightToLeft ? rightIndent : leftIndent; }
    bool hasTabs() const { return !pieces.empty() && pieces.back().position; }
    // Returns the line as it is placed in a box of this width. If the line has tabs, an indent replaces its
    // alignment. Other lines stay unchanged.
    PageTextLine placedIn(LONG boxWidth) const;
};

struct PageBorder {
    // Left, right, top, bottom: 0 none, 1 single, 2 double, 3 dashed, 4 dotted.
    LONG styles[4] = {};
    LONG width = 0;
    COLORREF colour = 0;
    std::optional<COLORREF> background;
    bool hasShadow = false;
    bool isInside = false;
    SIZE corner;
};

// A cross-tab or an OLAP grid, including all pieces that are side by side on a wide page.
struct PageGrid {
    std::int64_t columnCount = 0;  // including the columns with the names of the rows
};

// A section's background, a line, a box or an object. A page has hundreds of items, so they own no memory.
struct PageItem {
    RECT rect;
    // The area outside which the item is cut off: the inside of its subreport or, for an item that is too
    // wide for the page, the page without its right margin.
    std::optional<RECT> clip;
    RECT insets;
    PageBorder border;
    std::span<const PageTextLine> lines;
    LONG rotation = 0;
    // How a value is shown that doesn't fit in its field. Marks replace a number that must not lose digits.
    // Texts are wrapped instead.
    enum class Excess { shown, cut, marked } excess = Excess::shown;
    std::span<const BYTE> packedBitmap;
    TextView toolTip;
    TextView link;
    TextView styleName;
    // The path of the group in whose header or footer the item is. Empty in data with texts only.
    std::span<const LONG> groupPath;
    // Whether the item is the caption of a subreport that opens on demand.
    bool opensSubreport = false;
    // Whether the lines are the value of a field, and not a text of the design.
    bool isField = false;
    // The names of the item's object and of the subreport object that contains it, which is empty in the main
    // report. Only fields, texts and subreports have names, and only if `readPageData` was called with
    // `withEmptyCells`.
    TextView name;
    TextView subreport;
    // Whether the object is hidden at this record. A field that merely has no value isn't hidden.
    bool isHidden = false;
    // The grid and the column in it if the item is a cell; none for other items.
    const PageGrid* grid = nullptr;
    std::int64_t gridColumn = 0;

    RECT inside() const {
        return {rect.left + insets.left, rect.top + insets.top, rect.right - insets.right,
                rect.bottom - insets.bottom};
    }
    // Returns the top of one of the item's lines, measured from its first line.
    LONG topOf(const PageTextLine& line) const { return line.top - lines.front().top; }
};

struct PageContent {
    SIZE paper;  // wider than the report's paper if a grid reaches beyond it
    POINT margins;
    LONG number = 1;
    bool isLast = true;
    std::optional<LONG> count;
    // In drawing order. The items inside a subreport come after it, and the cells of a grid row by row.
    KeptVector<PageItem> items;
    // Owns the memory that the items point into.
    std::shared_ptr<const void> memory;
};

// Reads page data, and throws a Failure if it is damaged. Set `withEmptyCells` if the data was requested with
// empty cells, which become items with an empty line.
PageContent readPageData(std::span<const BYTE> data, bool withEmptyCells = false);

}  // namespace varnock::kit
