// Fills a layout with the lines of its paragraphs.
#pragma once

#include <optional>

#include "format/text/shaped_paragraph.h"
#include "format/text/text_layout.h"

namespace varnock {

// Breaks paragraphs into lines. Every line takes at least one tab or cluster of characters, however narrow
// the box.
class ParagraphBreaker {
public:
    ParagraphBreaker(ScriptTextLayout& layout, CZDrawContext& context, LONG width)
        : layout_(layout), context_(context), width_(width) {}

    ErrorNumber add(const StyledParagraph& paragraph);

private:
    // The characters between two tabs, as far as they stay on the line.
    struct Segment {
        std::size_t start;
        std::size_t visibleEnd;
        std::size_t end;  // after the trailing blanks, which take no room
        bool endsLine;
    };

    void addLine();
    // Adds the text up to the next tab. Returns false if the line ends with it.
    bool addPiece(bool opensLine, LONG& x);
    Segment fitSegment(std::size_t start, LONG room, bool opensLine);
    std::size_t findBreak(std::size_t start, std::size_t overflow, LONG room, bool opensLine);
    // Returns the number, date or time that a line break before this UTF-16 unit would divide, or null.
    const StyledParagraph::Value* valueAround(std::size_t unit) const;
    bool isHeldAt(std::size_t unit) const;
    void alignPiece(ScriptTextLayout::Piece& piece, const Segment& segment, LONG x);
    void addRuns(std::size_t start, std::size_t end, bool hangs);
    const ShapedParagraph::Item& itemAround(std::size_t unit) const;
    GlyphRun hyphenFor(const ShapedParagraph::Item& item) const;
    bool hasRoomForHyphen(std::size_t start, std::size_t end, LONG room) const;
    // Adds a hyphen in place of the soft hyphen at this unit, and returns its width.
    LONG addHyphen(std::size_t unit);
    void orderRuns(const ScriptTextLayout::Piece& piece);
    void measureLine(ScriptTextLayout::Line& line) const;

    ScriptTextLayout& layout_;
    CZDrawContext& context_;
    LONG width_;

    const StyledParagraph* paragraph_ = nullptr;
    TextView text_;
    ShapedParagraph shaped_;
    // Only determined if a line overflows.
    std::optional<std::vector<bool>> softBreaks_;
    // Where lines end, in twips and in the printer's units.
    LONG available_ = 0;
    LONG limit_ = 0;
    // The first unit and item that aren't on any line yet.
    std::size_t position_ = 0;
    std::size_t item_ = 0;
};

}  // namespace varnock
