#include "format/text/paragraph_breaker.h"

#include <algorithm>

#include "foundation/drawing/draw_context.h"
#include "foundation/text/locale_text.h"
#include "model/objects/lengths.h"
#include "platform/fonts/line_breaks.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// Shown only at the end of a line.
constexpr char16_t softHyphen = 0xAD;

// Page data counts the characters of a run in 15 bits.
constexpr std::size_t maxRunLength = 0x7FFF;

LONG boundedTwips(std::int64_t length) {
    return static_cast<LONG>(std::clamp<std::int64_t>(length, 0, maxLength));
}

// Returns the position after the integer part of the first number. Without any digits, returns that of a
// decimal symbol, or else the end.
std::size_t findDecimalPoint(TextView text) {
    auto at = static_cast<std::size_t>(std::ranges::find_if(text, isAsciiDigit) - text.begin());
    if (at == text.size()) {
        const TextView symbol = localeItem(userDefaultLocale, locale_item::decimalSymbol);
        return symbol.empty() ? text.size() : std::min(text.find(symbol), text.size());
    }
    const TextView separator = localeItem(userDefaultLocale, locale_item::thousandSymbol);
    for (;;) {
        while (at < text.size() && isAsciiDigit(text[at])) ++at;
        const std::size_t behind = at + separator.size();
        if (behind >= text.size() || !text.substr(at).starts_with(separator) || !isAsciiDigit(text[behind])) {
            return at;
        }
        at = behind;
    }
}

}  // namespace

ErrorNumber ParagraphBreaker::add(const StyledParagraph& paragraph) {
    if (ErrorNumber error = shaped_.shape(paragraph, context_)) return error;
    paragraph_ = &paragraph;
    text_ = paragraph.text;
    softBreaks_.reset();
    const std::int64_t narrowed = std::int64_t{width_} - paragraph.format.rightIndent;
    available_ = boundedTwips(narrowed > 0 ? narrowed : width_);
    limit_ = layout_.printer_.scaleToDeviceX(available_);
    position_ = item_ = 0;
    do {
        addLine();
    } while (position_ < text_.size());
    return errors::none;
}

void ParagraphBreaker::addLine() {
    const ParagraphFormat& format = paragraph_->format;
    const std::size_t start = position_;
    ScriptTextLayout::Line line{};
    line.paragraph = paragraph_;
    line.firstPiece = layout_.pieces_.size();
    line.startX = boundedTwips(std::int64_t{format.leftIndent} + (start == 0 ? format.firstLineIndent : 0));
    if (line.startX >= available_) line.startX = 0;

    const LONG left = layout_.printer_.scaleToDeviceX(line.startX);
    LONG x = left;
    while (position_ < text_.size() && addPiece(position_ == start, x)) {
    }
    line.text = text_.substr(start, position_ - start);
    line.pieceCount = layout_.pieces_.size() - line.firstPiece;
    line.width = layout_.printer_.toLogicalX(x - left);
    line.endsParagraph = position_ == text_.size();
    measureLine(line);
    layout_.lines_.push_back(line);
}

bool ParagraphBreaker::addPiece(bool opensLine, LONG& x) {
    const TwipsMapping& printer = layout_.printer_;
    ScriptTextLayout::Piece piece{};
    piece.firstRun = layout_.runs_.size();
    piece.alignment = RDTabStop::left;
    piece.position = printer.toLogicalX(x);
    piece.start = x;

    const bool hasTab = text_[position_] == u'\t';
    if (hasTab) {
        // Searches from one device unit beyond the text, so that rounding can't return a tab stop that the
        // text has already reached.
        const LONG reached = printer.toLogicalX(x + 1);
        if (const std::optional<RDTabStop> stop = paragraph_->format.getNextTab(reached, available_)) {
            const bool isKnown = stop->alignment == RDTabStop::centred ||
                                 stop->alignment == RDTabStop::right || stop->alignment == RDTabStop::decimal;
            piece.position = stop->position;
            if (isKnown) {
                piece.alignment = stop->alignment;
            } else {
                piece.start = printer.scaleToDeviceX(stop->position);
            }
        } else if (!opensLine) {
            return false;
        }
    }

    const std::size_t afterTab = hasTab ? position_ + 1 : position_;
    const Segment segment = fitSegment(afterTab, limit_ - piece.start, opensLine && !hasTab);
    piece.width = static_cast<LONG>(shaped_.widthOf(segment.start, segment.visibleEnd));
    const bool isHyphenated = segment.endsLine && segment.start < segment.visibleEnd &&
                              segment.visibleEnd == segment.end && text_[segment.end - 1] == softHyphen &&
                              hasRoomForHyphen(segment.start, segment.end, limit_ - piece.start);
    addRuns(position_, isHyphenated ? segment.visibleEnd - 1 : segment.visibleEnd, false);
    if (isHyphenated) piece.width += addHyphen(segment.end - 1);
    addRuns(segment.visibleEnd, segment.end, true);
    piece.runCount = layout_.runs_.size() - piece.firstRun;
    if (piece.alignment != RDTabStop::left) alignPiece(piece, segment, x);
    orderRuns(piece);
    layout_.pieces_.push_back(piece);
    x = piece.start + piece.width;
    position_ = segment.end;
    return !segment.endsLine;
}

ParagraphBreaker::Segment ParagraphBreaker::fitSegment(std::size_t start, LONG room, bool opensLine) {
    // Avoids measuring single characters, because most texts fit on their first line.
    const bool isOneRun = start == 0 && shaped_.items().size() == 1 && text_.size() <= maxRunLength;
    if (isOneRun && shaped_.items().front().width <= room) return {0, text_.size(), text_.size(), false};
    shaped_.measureUnits();
    std::int64_t width = 0;
    std::size_t end = start;
    for (; end < text_.size() && text_[end] != u'\t'; ++end) {
        width += shaped_.widthOf(end);
        if (width > room) break;
    }
    if (end == text_.size() || text_[end] == u'\t') return {start, end, end, false};

    const auto isBlank = [&](std::size_t unit) {
        return text_[unit] != u'\t' && isBreakingSpace(text_[unit]) && !isHeldAt(unit);
    };
    if (!isBlank(end)) end = findBreak(start, end, room, opensLine);
    while (end < text_.size() && (isBlank(end) || !shaped_.startsCluster(end))) ++end;
    std::size_t visibleEnd = end;
    while (visibleEnd > start && isBlank(visibleEnd - 1) && shaped_.startsCluster(visibleEnd - 1))
        --visibleEnd;
    return {start, visibleEnd, end, true};
}

const StyledParagraph::Value* ParagraphBreaker::valueAround(std::size_t unit) const {
    const auto value = std::ranges::upper_bound(paragraph_->values, unit, {}, &StyledParagraph::Value::end);
    return value != paragraph_->values.end() && value->begin < unit ? &*value : nullptr;
}

bool ParagraphBreaker::isHeldAt(std::size_t unit) const {
    const StyledParagraph::Value* const value = valueAround(unit);
    return value && value->hasHardBlanks;
}

std::size_t ParagraphBreaker::findBreak(std::size_t start, std::size_t overflow, LONG room, bool opensLine) {
    if (!softBreaks_) softBreaks_ = findSoftBreaks(text_);
    std::size_t inValue = start;
    for (std::size_t at = overflow; at > start; --at) {
        if (!shaped_.startsCluster(at) || !((*softBreaks_)[at] || isBreakingSpace(text_[at - 1]))) continue;
        if (text_[at - 1] == softHyphen && !hasRoomForHyphen(start, at, room)) continue;
        if (!isHeldAt(at)) return at;
        inValue = std::max(inValue, at);
    }
    if (!opensLine) return start;
    // Divides a word that is wider than the line, but if possible before a number, date or time and not
    // inside it.
    if (const StyledParagraph::Value* const value = valueAround(overflow)) {
        if (value->begin > start && shaped_.widthOf(value->begin, value->end) <= room)
            overflow = value->begin;
        else if (inValue > start)
            return inValue;
    }
    while (overflow > start && !shaped_.startsCluster(overflow)) --overflow;
    return std::max(overflow, start + 1);
}

void ParagraphBreaker::alignPiece(ScriptTextLayout::Piece& piece, const Segment& segment, LONG x) {
    LONG beforeStop = piece.alignment == RDTabStop::centred ? piece.width / 2 : piece.width;
    if (piece.alignment == RDTabStop::decimal) {
        const std::size_t point =
            segment.start + findDecimalPoint(text_.substr(segment.start, segment.visibleEnd - segment.start));
        beforeStop = static_cast<LONG>(shaped_.widthOf(segment.start, point));
        const std::span<const ScriptTextLayout::Run> runs = layout_.runsOf(piece);
        piece.decimalOffset = point - position_;
        while (piece.decimalRun + 1 < runs.size() &&
               piece.decimalOffset >= runs[piece.decimalRun].glyphs.text.size()) {
            piece.decimalOffset -= runs[piece.decimalRun++].glyphs.text.size();
        }
    }
    const LONG wanted = layout_.printer_.scaleToDeviceX(piece.position) - beforeStop;
    piece.start = std::max(std::min(wanted, limit_ - piece.width), x);
    if (piece.start != wanted) {
        piece.alignment = RDTabStop::left;
        piece.position = layout_.printer_.toLogicalX(piece.start);
    }
}

void ParagraphBreaker::addRuns(std::size_t start, std::size_t end, bool hangs) {
    while (start < end) {
        while (shaped_.items()[item_].end <= start) ++item_;
        const ShapedParagraph::Item& item = shaped_.items()[item_];
        std::size_t runEnd = std::min(end, item.end);
        if (runEnd - start > maxRunLength) {
            runEnd = start + maxRunLength;
            while (runEnd > start + 1 && !shaped_.startsCluster(runEnd)) --runEnd;
        }
        const auto width = hangs ? 0 : static_cast<LONG>(shaped_.widthOf(start, runEnd));
        layout_.runs_.push_back({shaped_.takeGlyphs(item_, start, runEnd), item.style, width, item.level,
                                 text_[start] == u'\t', hangs});
        start = runEnd;
    }
}

const ShapedParagraph::Item& ParagraphBreaker::itemAround(std::size_t unit) const {
    return *std::ranges::upper_bound(shaped_.items(), unit, {}, &ShapedParagraph::Item::end);
}

GlyphRun ParagraphBreaker::hyphenFor(const ShapedParagraph::Item& item) const {
    const ScaledFont* const font =
        context_.selectFont(item.style->font.get()) ? context_.measuringFont() : nullptr;
    return font ? shapeText(*font, u"-", {0, 1, TextAnalysis(0, item.level)}) : GlyphRun{};
}

bool ParagraphBreaker::hasRoomForHyphen(std::size_t start, std::size_t end, LONG room) const {
    return shaped_.widthOf(start, end) + hyphenFor(itemAround(end - 1)).width() <= room;
}

LONG ParagraphBreaker::addHyphen(std::size_t unit) {
    const ShapedParagraph::Item& item = itemAround(unit);
    GlyphRun hyphen = hyphenFor(item);
    const auto width = static_cast<LONG>(hyphen.width());
    layout_.runs_.push_back({std::move(hyphen), item.style, width, item.level, false, false});
    return width;
}

void ParagraphBreaker::orderRuns(const ScriptTextLayout::Piece& piece) {
    const std::span<const ScriptTextLayout::Run> runs = layout_.runsOf(piece);
    if (std::ranges::all_of(runs, [](const ScriptTextLayout::Run& run) { return run.level == 0; })) {
        for (std::size_t index = 0; index < runs.size(); ++index) layout_.visualOrder_.push_back(index);
        return;
    }
    std::vector<TextItem> items;
    for (const ScriptTextLayout::Run& run : runs) items.push_back({0, 0, TextAnalysis(0, run.level)});
    for (const std::size_t index : visualOrder(items)) layout_.visualOrder_.push_back(index);
}

void ParagraphBreaker::measureLine(ScriptTextLayout::Line& line) const {
    const auto take = [&](const TextStyle& style) {
        if (!style.font) return;
        line.ascent = std::max(line.ascent, style.font->ascent());
        line.descent = std::max(line.descent, style.font->descent() + style.font->externalLeading());
    };
    if (line.pieceCount == 0) take(paragraph_->spans.front().style);
    for (const ScriptTextLayout::Piece& piece : layout_.piecesOf(line)) {
        for (const ScriptTextLayout::Run& run : layout_.runsOf(piece)) take(*run.style);
    }
    const ParagraphFormat& format = paragraph_->format;
    line.height = boundedTwips(format.lineSpacingType == LineSpacingType::multiple
                                   ? (std::int64_t{line.ascent} + line.descent) * format.lineSpacing /
                                         ParagraphFormat::oneLine
                                   : format.lineSpacing);
    if (!layout_.lines_.empty()) line.y = layout_.lines_.back().y + layout_.lines_.back().height;
}

}  // namespace varnock
