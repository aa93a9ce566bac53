// Measures and draws the texts that the formatter has made.
#include <algorithm>

#include "fields/formats/font_colour_format.h"
#include "fields/values/value_formatter.h"
#include "fields/values/value_marks.h"
#include "foundation/drawing/draw_context.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

LONG widthOf(CZDrawContext& context, TextView text) {
    return text.empty() ? 0 : context.getTextExtent(text).cx;
}

}  // namespace

// Draws one value in its box. Rotated text is laid out as if it were upright.
class ValueFormatter::Drawing {
public:
    Drawing(const ValueFormatter& value, CZDrawContext& context, const RECT& box, WORD rotation, bool draws)
        : value_(value), context_(context), frame_{box, rotation}, draws_(draws) {
        box_ = isTurned() ? frame_.unrotateRect(box) : box;
        bounds_ = clip_ = box_;
        top_ = box_.top;
    }

    bool isTurned() const noexcept { return frame_.angle == 90 || frame_.angle == 270; }
    RECT bounds() const { return isTurned() ? frame_.rotateRect(bounds_) : bounds_; }
    void fitHeight(LONG height) noexcept { bounds_.bottom = bounds_.top + height; }

    // Draws a value that isn't broken into lines. Narrows the bounds to what is drawn, except on a side with
    // fixed symbols.
    void placeParts() {
        const FormattedParts& parts = value_.parts_;
        LONG left = box_.left;
        LONG right = box_.right;
        if (!parts.leadingFixed.full.empty()) {
            const LONG width = widthOf(context_, parts.leadingFixed.full);
            if (parts.leadingFixedSignInside)
                drawAt(left, parts.leadingFixed);
            else
                drawUpTo(left + width, parts.leadingFixed);
            left += width;
            if (left >= right) return;
        }
        if (!parts.trailingFixed.full.empty()) {
            const LONG width = widthOf(context_, parts.trailingFixed.full);
            if (parts.trailingFixedSignInside)
                drawUpTo(right, parts.trailingFixed);
            else
                drawAt(right - width, parts.trailingFixed);
            right -= width;
            if (right <= left) return;
        }
        const LONG leading = value_.keepsRoomBefore() ? widthOf(context_, parts.leadingFloating.full) : 0;
        const LONG trailing = widthOf(context_, parts.trailingFloating.full);
        LONG width = value_.getTextWidth(context_);
        CString marks;
        TextView text = parts.text;
        const LONG room = right - left - leading - trailing;
        if (!value_.allowClipping_ && needsMarks(context_, width, room) &&
            (value_.needsAllCharacters_ ||
             isCutInNumber(context_, text, room, showsEndOf(text, value_.alignment_)))) {
            marks = valueMarks(context_, room);
            text = marks;
            width = widthOf(context_, marks);
        }
        // Clips only text that doesn't fit, because slanted letters extend a little past their own width.
        isClipped_ = room < width;
        clip_.left = left;
        clip_.right = right;
        LONG start = left;
        if (value_.alignment_ == QVAlignment::centred) {
            start += std::max<LONG>((right - left - leading - width - trailing) / 2, 0);
        } else if (value_.alignment_ == QVAlignment::right) {
            start = right - trailing - width - leading;
        } else if (value_.alignment_ == QVAlignment::standard) {
            return;
        }
        placeGroup(left, right, start, leading, width, text);
        if (parts.leadingFixed.full.empty()) bounds_.left = std::max(start, left);
        if (parts.trailingFixed.full.empty())
            bounds_.right = std::min(start + leading + width + trailing, right);
    }

    void drawLines() {
        const std::vector<FormattedTextLine>& lines = value_.layout_.lines;
        const LogicalFont& font = *value_.fontColour_->font;
        const LONG height = value_.lineHeight();
        const auto most = static_cast<std::size_t>(
            std::max<LONG>(2 * std::int64_t{box_.width()} / std::max<LONG>(font.averageWidth(), 1), 0));
        for (const FormattedTextLine& line : lines) {
            drawLine(line, line.text.view().substr(0, most),
                     &line == &lines.front() ? value_.firstLineIndent_ : value_.leftIndent_);
            top_ += height;
        }
    }

private:
    void drawText(LONG x, TextView text, DWORD alignment, std::span<const LONG> advances = {},
                  DWORD order = 0) {
        if (!draws_ || text.empty()) return;
        context_.drawText({x, top_}, order | (isClipped_ ? textOption::clipped : 0), clip_, text, advances,
                          alignment, isTurned() ? &frame_ : nullptr);
    }
    void drawAt(LONG left, TextView text) { drawText(left, text, textAlign::left); }
    void drawUpTo(LONG right, TextView text) { drawText(right, text, textAlign::right); }
    // Draws symbols from left to right, even if they begin with an Arabic or Hebrew letter.
    void drawAt(LONG left, const SymbolPart& part) {
        drawText(left, part.shown, textAlign::left, {}, textOption::tellsOrder);
    }
    void drawUpTo(LONG right, const SymbolPart& part) {
        drawText(right, part.shown, textAlign::right, {}, textOption::tellsOrder);
    }

    // Draws the text with its floating symbols. Leaves out parts that would begin outside the room.
    void placeGroup(LONG left, LONG right, LONG start, LONG leading, LONG width, TextView text) {
        const FormattedParts& parts = value_.parts_;
        const LONG textStart = start + leading;
        const LONG textEnd = textStart + width;
        if (value_.alignment_ == QVAlignment::right) {
            drawUpTo(right, parts.trailingFloating);
            if (textEnd > left) drawUpTo(textEnd, text);
            if (textStart > left) drawUpTo(textStart, parts.leadingFloating);
        } else {
            drawAt(start, parts.leadingFloating);
            if (textStart < right) drawAt(textStart, text);
            if (textEnd < right) drawAt(textEnd, parts.trailingFloating);
        }
    }

    void drawLine(const FormattedTextLine& line, TextView text, LONG indent) {
        switch (value_.alignment_) {
            case QVAlignment::left:
                return drawAt(box_.left + indent, text);
            case QVAlignment::right:
                return drawUpTo(box_.right - value_.rightIndent_, text);
            case QVAlignment::justified:
                if (line.isParagraphEnd || !drawJustified(text, indent)) drawAt(box_.left + indent, text);
                return;
            default:
                return drawText(box_.left + box_.width() / 2, text, textAlign::centre);
        }
    }

    // Distributes the remaining room among the blanks. Returns false if there are no blanks or no room.
    bool drawJustified(TextView text, LONG indent) {
        const auto blanks = static_cast<LONG>(std::ranges::count_if(text, isBlankChar));
        if (!draws_ || blanks == 0) return false;
        std::vector<LONG> advances(text.size());
        SIZE size;
        if (!context_.getCharacterPositions(text, advances, size, true)) return false;
        const LONG room = box_.width() - indent - value_.rightIndent_ - size.cx;
        if (room <= 0) return false;
        LONG given = 0;
        LONG blank = 0;
        for (std::size_t at = 0; at < text.size(); ++at) {
            if (!isBlankChar(text[at])) continue;
            const LONG share = mulDiv(room, ++blank, blanks) - given;
            advances[at] += share;
            given += share;
        }
        drawText(box_.left + indent, text, textAlign::left, advances);
        return true;
    }

    const ValueFormatter& value_;
    CZDrawContext& context_;
    RotatedFrame frame_;
    bool draws_;
    bool isClipped_ = false;
    RECT box_;
    RECT bounds_;
    RECT clip_;
    LONG top_ = 0;
};

LONG ValueFormatter::getTextWidth(CZDrawContext& context) const {
    if (layout_.lines.empty()) return widthOf(context, parts_.text);
    const auto longest = std::ranges::max_element(
        layout_.lines, {}, [](const FormattedTextLine& line) { return line.text.length(); });
    return widthOf(context, longest->text);
}

bool ValueFormatter::getTextBounds(const RECT& box, RECT& bounds, bool fitWidth, bool fitHeight,
                                   CZDrawContext& context, WORD rotation) const {
    bounds = box;
    if (!fontColour_ || !context.selectFont(fontColour_->font.get())) return false;
    Drawing drawing(*this, context, box, rotation, false);
    // Swaps the flags, because rotated text is laid out upright: its height is the caller's width.
    if (drawing.isTurned()) std::swap(fitWidth, fitHeight);
    if (fitWidth) drawing.placeParts();
    if (fitHeight) {
        drawing.fitHeight(static_cast<LONG>(std::max<std::size_t>(layout_.lines.size(), 1)) * lineHeight());
    }
    bounds = drawing.bounds();
    return true;
}

bool ValueFormatter::getOneText(CZDrawContext& context, LONG boxWidth, OneText& one) const {
    if (!isDrawable_ || rotation_ != 0 || !layout_.lines.empty() || !parts_.leadingFixed.full.empty() ||
        !parts_.trailingFixed.full.empty() || !fontColour_ || !context.selectFont(fontColour_->font.get())) {
        return false;
    }
    const SymbolPart& leading = parts_.leadingFloating;
    const SymbolPart& trailing = parts_.trailingFloating;
    const LONG before = widthOf(context, leading.full);
    const LONG behind = widthOf(context, trailing.full);
    const LONG spare = boxWidth - before - widthOf(context, parts_.text) - behind;
    one = {{leading.shown, parts_.text, trailing.shown}, 0, alignment_ == QVAlignment::right};

    // Moves the anchor by the width of hidden symbols: those after a right-aligned value, or those before any
    // other value. If the value shows some of them, but not all, it can't be drawn as one text.
    const SymbolPart& outer = one.endsAtAnchor ? trailing : leading;
    if (spare < 0 || (!outer.shown.empty() && outer.shown != outer.full)) return false;
    if (one.endsAtAnchor) {
        one.anchor = boxWidth - (outer.shown.empty() ? behind : 0);
    } else {
        one.anchor =
            (alignment_ == QVAlignment::centred ? spare / 2 : 0) + (outer.shown.empty() ? before : 0);
    }
    return true;
}

void ValueFormatter::draw(CZDrawContext& context, const RECT& box, RECT& bounds) const {
    bounds = box;
    if (!isDrawable_ || !context.device()) return;
    context.device()->setBackgroundMode(BackgroundMode::transparent);
    if (fontColour_) {
        context.device()->setTextColour(fontColour_->colour);
        context.selectFont(fontColour_->font.get(), rotation_);
    }
    Drawing drawing(*this, context, box, rotation_, true);
    if (!layout_.lines.empty()) return drawing.drawLines();
    drawing.placeParts();
    bounds = drawing.bounds();
}

}  // namespace varnock
