// What page data says, as things with their places on the paper. Lengths are twips.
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

enum class PageAlignment : LONG { usual, left, centre, right, justified, decimal };

struct PageTextLine {
    struct Run {
        const PageFont* font = nullptr;  // never none
        TextView text;
        // With a spacing, every letter stands in the middle of a cell of that width, together with its
        // accents.
        LONG spacing = 0;
        bool rightToLeft = false;
        std::span<const std::size_t> letterStarts;
    };
    // What stands between two tabs. If it begins with one, it is aligned at a position, which counts from
    // where the line begins.
    struct Piece {
        std::optional<LONG> position;
        PageAlignment alignment = PageAlignment::left;
        std::span<const Run> runs;  // in the order of reading
        // Where the decimal point stands, or what is aligned in its place.
        std::size_t decimalRun = 0;
        std::size_t decimalOffset = 0;
    };

    // From the top of the whole text, of which an item may show a part: see `PageItem::topOf`.
    LONG top = 0;
    LONG height = 0;
    LONG width = 0;  // with its tabs; 0 for values that have none
    // Exact spacing moves the letters down by this, or up.
    LONG drop = 0;
    LONG leftIndent = 0;
    LONG rightIndent = 0;
    PageAlignment alignment = PageAlignment::left;
    bool rightToLeft = false;
    bool endsParagraph = true;
    // The line before it ended neither for want of room nor at a line break of a field's value.
    bool beginsDesignedParagraph = true;
    // The first letters of a number that stand at the left edge, away from the rest: a currency symbol.
    std::size_t symbolLength = 0;
    // Signs that other numbers of the column show there, such as brackets: this one keeps their room, so that
    // its digits stand below theirs.
    TextView hiddenBefore = {}, hiddenBehind = {};
    std::span<const Piece> pieces;

    // At the edge where the line begins.
    LONG& firstIndent() { return rightToLeft ? rightIndent : leftIndent; }
    bool hasTabs() const { return !pieces.empty() && pieces.back().position; }
    // Alignment moves a line with tabs as a whole: answers it where it stands in a box of that width. Other
    // lines stay as they are.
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

// A cross-tab or an OLAP grid, with the pieces that stand beside one another on a wide page.
struct PageGrid {
    std::int64_t columnCount = 0;  // those of the names count, too
};

// A section's background, a line, a box or an object. A page has hundreds, so they own no memory.
struct PageItem {
    RECT rect;
    // At whose edges it ends: the inside of the subreport that it belongs to, or the page's right margin, if
    // it reaches into that.
    std::optional<RECT> clip;
    RECT insets;
    PageBorder border;
    std::span<const PageTextLine> lines;
    LONG rotation = 0;
    // What becomes of a value that its field has no room for. Marks stand for a number that must not lose
    // digits. Texts are broken into lines instead.
    enum class Excess { shown, cut, marked } excess = Excess::shown;
    std::span<const BYTE> packedBitmap;
    TextView toolTip;
    TextView link;
    TextView styleName;
    // Of the group in whose header or footer it stands; data with texts only has none.
    std::span<const LONG> groupPath;
    // It is the caption of a subreport that opens on demand.
    bool opensSubreport = false;
    // Its lines are one value, and no text of the design.
    bool isField = false;
    // Its object's name and that of the subreport's object inside which it stands, which is empty in the main
    // report. Only fields, texts and subreports have one, and only in data with empty cells.
    TextView name;
    TextView subreport;
    // In this record; a field that merely has no value isn't hidden.
    bool isHidden = false;
    // Of which it is a cell, in that column; none for others.
    const PageGrid* grid = nullptr;
    std::int64_t gridColumn = 0;

    RECT inside() const {
        return {rect.left + insets.left, rect.top + insets.top, rect.right - insets.right,
                rect.bottom - insets.bottom};
    }
    // The top of one of its lines, counted from that of the first.
    LONG topOf(const PageTextLine& line) const { return line.top - lines.front().top; }
};

struct PageContent {
    SIZE paper;  // wider than the report's where a grid reaches beyond that
    POINT margins;
    LONG number = 1;
    bool isLast = true;
    std::optional<LONG> count;
    // In the order of drawing; the items inside a subreport follow it. The cells of a grid come row by row.
    KeptVector<PageItem> items;
    // What the items point into.
    std::shared_ptr<const void> memory;
};

// Throws a Failure for damaged data. `withEmptyCells` is for data that was asked for with them: they are
// items with an empty line.
PageContent readPageData(std::span<const BYTE> data, bool withEmptyCells = false);

}  // namespace varnock::kit
