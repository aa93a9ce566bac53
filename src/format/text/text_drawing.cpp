// The positions of a layout's lines in their box, and the drawing of the lines.
#include <algorithm>

#include "format/text/text_layout.h"
#include "foundation/drawing/draw_context.h"
#include "foundation/drawing/rotated_frame.h"
#include "model/objects/lengths.h"
#include "platform/fonts/line_breaks.h"

namespace varnock {

namespace {

// The box of a text. Rotated text is placed as if it were upright, and rotated when it is drawn.
class TextFrame {
public:
    TextFrame(const RECT& box, WORD rotation)
        : frame_{box, rotation == 90 || rotation == 270 ? rotation : WORD{0}},
          upright_(frame_.angle ? frame_.unrotateRect(box) : box) {}

    const RECT& upright() const noexcept { return upright_; }
    RECT turn(const RECT& upright) const { return frame_.angle ? frame_.rotateRect(upright) : upright; }

    // `visible` is an upright box outside of which nothing is drawn; null if everything fits.
    void draw(CZDrawContext& context, const GlyphRun& run, const TextStyle& style, POINT baseline,
              const RECT* visible) const {
        context.device()->setTextColour(style.colour);
        context.selectFont(style.font.get(), frame_.angle);
        context.drawGlyphRun(baseline, visible ? textOption::clipped : 0, visible ? *visible : upright_, run,
                             textAlign::baseline, frame_.angle ? &frame_ : nullptr);
    }

private:
    RotatedFrame frame_;
    RECT upright_;
};

LONG roomBesideLine(const ScriptTextLayout::Line& line, LONG boxWidth) {
    const LONG rightIndent = line.paragraph->format.rightIndent;
    const LONG indent = rightIndent < boxWidth ? std::max(rightIndent, -maxLength) : 0;
    return boxWidth - line.startX - line.width - indent;
}

// Returns how far the letters extend below the baseline. Excludes the leading, because a box of one line may
// have no room for it.
LONG descentOfLetters(const ScriptTextLayout& layout, const ScriptTextLayout::Line& line) {
    LONG descent = 0;
    for (const ScriptTextLayout::Piece& piece : layout.piecesOf(line))
        for (const ScriptTextLayout::Run& run : layout.runsOf(piece))
            if (run.style->font) descent = std::max(descent, run.style->font->descent());
    return descent;
}

}  // namespace

LONG ScriptTextLayout::alignmentOffset(const Line& line, LONG boxWidth) const noexcept {
    const ParagraphFormat& format = line.paragraph->format;
    if (format.alignment() == QVAlignment::centred) return roomBesideLine(line, boxWidth) / 2;
    const QVAlignment farSide = format.rightToLeft ? QVAlignment::left : QVAlignment::right;
    return format.alignment() == farSide ? roomBesideLine(line, boxWidth) : 0;
}

RECT ScriptTextLayout::getBounds(LineRange range, const RECT& box, WORD rotation) const {
    if (range.count == 0) return box;
    const TextFrame frame(box, rotation);
    const LONG boxWidth = frame.upright().width();
    LONG left = boxWidth;
    LONG right = 0;
    for (const Line& line : std::span(lines_).subspan(range.first, range.count)) {
        const ParagraphFormat& format = line.paragraph->format;
        const LONG room = roomBesideLine(line, boxWidth);
        const LONG near = alignmentOffset(line, boxWidth);
        const LONG far = near + boxWidth - room;
        left = std::min(left, format.rightToLeft ? boxWidth - far : near);
        right = std::max(right, format.rightToLeft ? boxWidth - near : far);
    }
    RECT bounds = frame.upright();
    bounds.right = bounds.left + std::min(right, boxWidth);
    bounds.left += std::max<LONG>(left, 0);
    return frame.turn(bounds);
}

void ScriptTextLayout::draw(LineRange range, CZDrawContext& context, const RECT& box, WORD rotation) const {
    if (!context.device()) return;
    context.device()->setBackgroundMode(BackgroundMode::transparent);
    const TextFrame frame(box, rotation);
    const RECT& upright = frame.upright();
    LONG top = upright.top;
    for (const Line& line : std::span(lines_).subspan(range.first, range.count)) {
        if (top >= upright.bottom) break;
        const ParagraphFormat& format = line.paragraph->format;
        const bool isExact = format.lineSpacingType != LineSpacingType::multiple;
        const LONG baseline = top + (isExact ? line.height - line.descent : line.ascent);
        const LONG room = roomBesideLine(line, upright.width());
        // Clips only lines that don't fit, because slanted letters extend slightly beyond their own width.
        const bool hasRoomAbove = baseline - line.ascent >= upright.top;
        const bool hasRoomBelow = baseline + descentOfLetters(*this, line) <= upright.bottom;
        const bool isClipped = line.startX + line.width > upright.width() || !hasRoomAbove || !hasRoomBelow;
        // Leaves room for accents, which may extend above and below the letters of their line.
        RECT rect = upright;
        if (hasRoomAbove) rect.top -= line.height;
        if (hasRoomBelow) rect.bottom += line.height;
        const RECT* const visible = isClipped ? &rect : nullptr;
        const bool isJustified =
            format.alignment() == QVAlignment::justified && !line.endsParagraph && room > 0;
        const LONG offset = alignmentOffset(line, upright.width());

        const std::span<const Piece> pieces = piecesOf(line);
        for (const Piece& piece : pieces) {
            const std::span<const Run> runs = runsOf(piece);
            LONG blanks = 0;
            if (isJustified && &piece == &pieces.back()) {
                for (const Run& run : runs) blanks += run.hangs ? 0 : Justification::countBlanks(run.glyphs);
            }
            const LONG added = blanks > 0 ? printer_.scaleToDeviceX(room) : 0;
            Justification justification(added, blanks);

            const LONG edge = format.rightToLeft ? upright.right - offset : upright.left + offset;
            LONG x = format.rightToLeft ? -(piece.start + piece.width + added) : piece.start;
            for (const std::size_t index : visualOrderOf(piece)) {
                const Run& run = runs[index];
                if (run.isTab || run.hangs) continue;
                const POINT start{edge + printer_.toLogicalX(x), baseline};
                if (blanks == 0) {
                    frame.draw(context, run.glyphs, *run.style, start, visible);
                    x += run.width;
                } else {
                    GlyphRun stretched = run.glyphs;
                    justification.stretch(stretched);
                    frame.draw(context, stretched, *run.style, start, visible);
                    x += static_cast<LONG>(stretched.width());
                }
            }
        }
        top += line.height;
    }
}

}  // namespace varnock
