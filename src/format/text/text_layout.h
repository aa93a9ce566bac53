// A text of any script, shaped and broken into lines for the report's printer. Other devices only draw it, so
// its lines are the same everywhere.
#pragma once

#include <memory_resource>
#include <span>

#include "format/text/styled_text.h"
#include "foundation/drawing/twips_mapping.h"
#include "model/text/text_layout.h"
#include "platform/fonts/text_shaping.h"
#include "platform/memory/reused_memory.h"

namespace varnock {

class FormatRegistry;

// The lines that one page shows. Line numbers count through all paragraphs.
struct LineRange {
    std::size_t first = 0;
    std::size_t count = 0;

    std::size_t end() const noexcept { return first + count; }
};

// Captions of subreports have records of their own.
enum class TextRecordFamily { standard, caption };

// The lines of a text, with the glyphs of each. Lengths are twips unless they are said to be the printer's
// units.
class ScriptTextLayout final : public RDTextLayout, public ReusedMemory<ScriptTextLayout, 1000> {
public:
    // Characters of one style and one direction.
    struct Run {
        GlyphRun glyphs;
        const TextStyle* style;
        LONG width;  // printer's units
        BYTE level;  // of bidirectional embedding
        bool isTab;
        // Whether the run has the blanks at the end of a wrapped line, which take no room.
        bool hangs;
    };
    // The part of a line before its first tab, or a tab with the text up to the next one.
    struct Piece {
        std::size_t firstRun;
        std::size_t runCount;
        LONG alignment;  // as in RDTabStop
        LONG position;   // of the tab stop or, if aligned left, of the text
        // In printer's units, from the edge at which the paragraph begins.
        LONG start;
        LONG width;
        // The position of the decimal point: its run within the piece, and its character in the run.
        std::size_t decimalRun;
        std::size_t decimalOffset;
    };
    struct Line {
        const StyledParagraph* paragraph;
        TextView text;
        std::size_t firstPiece;
        std::size_t pieceCount;
        std::int64_t y;
        LONG height;
        LONG ascent;
        LONG descent;  // with the leading
        LONG startX;
        LONG width;
        bool endsParagraph;
    };

    // Fails with notSupported on a context without a device or fonts.
    static ErrorNumber create(StyledText text, CZDrawContext& context, LONG width,
                              CountedPtr<const ScriptTextLayout>& layout);

    const StyledText& text() const noexcept { return *text_; }
    // Returns the text, for laying it out again.
    const std::shared_ptr<const StyledText>& sharedText() const noexcept { return text_; }
    static ErrorNumber create(std::shared_ptr<const StyledText> text, CZDrawContext& context, LONG width,
                              CountedPtr<const ScriptTextLayout>& layout);

    const std::pmr::vector<Line>& lines() const noexcept { return lines_; }
    std::span<const Piece> piecesOf(const Line& line) const noexcept {
        return std::span(pieces_).subspan(line.firstPiece, line.pieceCount);
    }
    // Returns the runs in the order of the text.
    std::span<const Run> runsOf(const Piece& piece) const noexcept {
        return std::span(runs_).subspan(piece.firstRun, piece.runCount);
    }
    // Returns indexes into `runsOf(piece)`, from left to right.
    std::span<const std::size_t> visualOrderOf(const Piece& piece) const noexcept {
        return std::span(visualOrder_).subspan(piece.firstRun, piece.runCount);
    }

    std::size_t getLineCount() const noexcept { return lines_.size(); }
    LONG getFirstLineAscent() const override { return lines_.empty() ? 0 : lines_.front().ascent; }
    LONG getHeight(LineRange range) const noexcept;
    // Returns the lines from `first` on, up to the maximum number of lines that the text may have; 0 means no
    // limit.
    LineRange linesFrom(std::size_t first, std::size_t maximumLines = 0) const noexcept;
    // Returns the lines of the range that fit completely.
    LineRange fitWholeLines(LineRange range, LONG height) const noexcept;
    // Returns the lines that a box of fixed height shows. If much room would stay empty, this includes one
    // more line, which is cut off.
    LineRange fitIntoBox(LineRange range, LONG height) const noexcept;
    // Returns the box without the space that all lines of the range leave empty at their beginnings and ends.
    RECT getBounds(LineRange range, const RECT& box, WORD rotation) const;
    // Whether the text is a single line in one style that needs no shaping, so that a plain string with the
    // same alignment looks the same.
    bool isSimple() const;

    // --- text_drawing.cpp. The context must be the printer's or measure text on the printer.
    void draw(LineRange range, CZDrawContext& context, const RECT& box, WORD rotation) const;

    // --- text_records.cpp
    void registerFonts(FormatRegistry& registry) const;
    ErrorNumber writeRecords(LineRange range, FormatRegistry& registry,
                             TextRecordFamily family = TextRecordFamily::standard) const;
    // Fails with notSupported if the stream isn't a `FormatRegistry`, which knows the numbers of the fonts.
    ErrorNumber writePageRecords(TslvStream& stream) const override;

private:
    friend class ParagraphBreaker;

    // Returns how far alignment moves the line from the edge at which its paragraph begins.
    LONG alignmentOffset(const Line& line, LONG boxWidth) const noexcept;

    std::shared_ptr<const StyledText> text_;
    TwipsMapping printer_;
    // Memory for one line, because lists have thousands of one-line texts.
    alignas(Line) std::byte firstRoom_[sizeof(Line) + sizeof(Piece) + sizeof(Run) + sizeof(std::size_t)];
    std::pmr::monotonic_buffer_resource memory_{firstRoom_, sizeof firstRoom_};
    std::pmr::vector<Line> lines_{&memory_};
    std::pmr::vector<Piece> pieces_{&memory_};
    std::pmr::vector<Run> runs_{&memory_};
    std::pmr::vector<std::size_t> visualOrder_{&memory_};
};

}  // namespace varnock
