#include "automation/objects/text_size.h"

#include <ranges>

#include "automation/frame/parents.h"
#include "automation/objects/report_object_proxy.h"
#include "fields/values/line_layout.h"
#include "format/text/text_layout.h"
#include "foundation/drawing/draw_context.h"
#include "model/areas/shown_width.h"

namespace varnock {

namespace {

// Returns the maximum height that is computed for a text. It is lower in page headers and footers, which must
// leave room for the rest of each page.
LONG highestNewText(const RDTextObject& text) {
    return sectionOf(text).code().kind == AreaPairKind::page ? 7200 : 100'000;
}

LONG roomFor(std::int64_t length) {
    return static_cast<LONG>(std::clamp<std::int64_t>(length, 0, maxLength));
}

// Returns the position of the next tab stop after `width`. Skips a stop that is only just beyond it, because
// rounding may make the words slightly wider on pages.
LONG nextTab(std::int64_t width) {
    constexpr LONG rounding = 3;
    const auto stop = ParagraphFormat().getNextTab(roomFor(width + rounding), maxLength);
    return stop ? stop->position : maxLength;
}

SIZE sizeOfLines(CZDrawContext& context, TextView text, const LogicalFont& font, LONG spacing, LONG highest) {
    // Includes the space between lines (leading) if the text has several lines. Otherwise, the last of many
    // lines wouldn't fit.
    const bool hasMore = text.find(u'\n') != TextView::npos;
    const LONG lineHeight = font.height() + (hasMore ? font.externalLeading() : 0);
    SIZE size{};
    for (const auto part : std::views::split(text, u'\n')) {
        TextView line(part.begin(), part.end());
        if (line.ends_with(u'\r')) line.remove_suffix(1);
        std::int64_t width = 0;
        for (const auto piece : std::views::split(line, u'\t')) {
            const TextView words(piece.begin(), piece.end());
            if (words.data() != line.data()) width = nextTab(width);
            width += context.getTextExtent(words).cx + std::int64_t{spacing} * std::ssize(words);
        }
        size.cx = std::max(size.cx, roomFor(width));
        size.cy = std::min(size.cy + lineHeight, highest);
    }
    return {size.cx, std::max(size.cy, lineHeight)};
}

// Returns the width of the widest word, but at most an inch, because longer words are broken at the end of a
// line.
LONG widestWord(CZDrawContext& context, CString words) {
    constexpr LONG longWord = 1440;
    for (const TextView blank : {u"\r", u"\n", u"\t"}) words.replace(blank, u" ");
    LONG widest = 0;
    for (const auto word : std::views::split(words.view(), u' '))
        widest = std::max(widest, context.getTextExtent(TextView(word.begin(), word.end())).cx);
    return std::min(widest, longWord);
}

// Returns the height of the text at this width, or 0 in programs without a page formatter.
LONG heightWithin(const RDTextObject& text, CZDrawContext& context, LONG width) {
    const RDTextLayouter* const layouter = RDTextLayouter::get();
    CountedPtr<const RDTextLayout> layout;
    if (layouter) check(layouter->layout(text.content(), context, width, layout));
    const auto* const lines = dynamic_cast<const ScriptTextLayout*>(layout.get());
    return lines ? std::min(lines->getHeight(lines->linesFrom(0)), highestNewText(text)) : 0;
}

// Returns the words with a line break wherever a line ends at this width.
CString wrapped(CZDrawContext& context, const CString& words, LONG width) {
    const TextBox box{.width = width, .canGrow = true, .pageRoom = maxLength, .lineHeight = 1};
    TextLayout layout;
    DWORD start = 0;
    layoutLines(layout, words, box, context, start);
    CString lines;
    for (const FormattedTextLine& line : layout.lines) {
        if (&line != &layout.lines.front()) lines += u"\n";
        lines += line.text;
    }
    return lines;
}

CZDrawContext& rulerOf(const RDTextObject& text) {
    return existing(reportOf(text).page().printer(), E_OUTOFMEMORY).getDrawContext();
}

SIZE sizeOfWordsAt(const RDTextObject& text, LONG left, bool wraps) {
    LogicalFont* const font = text.getFont();
    CString words = text.getText(true);
    if (!font) return {};
    CZDrawContext& context = rulerOf(text);
    context.selectFont(font);
    SIZE size = sizeOfLines(context, words, *font, text.getCharacterSpacing(), highestNewText(text));
    const std::int64_t indents = std::int64_t{text.getIndent(TextIndent::left)} +
                                 text.getIndent(TextIndent::right) + text.getIndent(TextIndent::firstLine);
    LONG width = roomFor(size.cx + indents);
    const LONG room = shownWidthOf(sectionOf(text)) - left;
    if (wraps && width > room && widestWord(context, words) <= room - indents) {
        width = room;
        // Skips `heightWithin` for a text that was set in an event: it would measure the original text.
        if (!text.temporary().text) {
            if (const LONG height = heightWithin(text, context, room)) return {room, height};
        }
        words = wrapped(context, words, roomFor(room - indents));
        size = sizeOfLines(context, words, *font, text.getCharacterSpacing(), highestNewText(text));
    }
    LineSpacingType type{};
    const std::int64_t spacing = text.getLineSpacing(type);
    const std::int64_t height = type == LineSpacingType::multiple
                                    ? size.cy * spacing / ParagraphFormat::oneLine
                                    : spacing * (std::ranges::count(words, u'\n') + 1);
    return {width, roomFor(height)};
}

bool keepsSize(const RDTextObject& text) {
    return text.isInGrid() || !reportOf(text).page().printer();
}

bool isTurned(const RDTextObject& text) {
    return text.getObjectFormat().rotation != 0;
}

// Whether another width could change the height that the text needs. A single line keeps its height.
bool hasLines(const RDTextObject& text) {
    const LogicalFont* const font = text.getFont();
    return font && text.getSize().cy >= 2 * font->height() && text.isPlainText() && !keepsSize(text) &&
           !isTurned(text) && !text.isInFormatEvent();
}

// Whether the text still has the height that was computed from its lines.
bool hasHeightOfLines(const RDTextObject& text) {
    const SIZE size = text.getSize();
    return hasLines(text) &&
           (size.cy == text.sizeFromWords().cy || size.cy == heightWithin(text, rulerOf(text), size.cx));
}

void letLinesGrow(RDTextObject& text, SIZE room) {
    const RDReportObjectFormat& format = text.getObjectFormat();
    if (format.canGrow || format.getConditionFormula(ConditionId::expand)) return;
    if (heightWithin(text, rulerOf(text), room.cx) <= room.cy) return;
    text.formatToChange().canGrow = true;
    text.setGrowsForLines(true);
}

// Converts between the size of the object and that of its lines: exchanges width and height if it is rotated.
SIZE turnedWith(const RDTextObject& text, SIZE size) {
    return isTurned(text) ? SIZE{size.cy, size.cx} : size;
}

}  // namespace

SIZE sizeOfWords(const RDTextObject& text, bool wraps) {
    return sizeOfWordsAt(text, text.getPosition().x, wraps && !isTurned(text));
}

SIZE sizeWhenMoved(const RDTextObject& text, LONG left) {
    const SIZE size = text.getSize();
    if (keepsSize(text) || isTurned(text) || !text.isPlainText()) return size;
    const SIZE before = sizeOfWords(text, true), after = sizeOfWordsAt(text, left, true),
               given = text.sizeFromWords();
    if (after == before || (size.cx != before.cx && size.cx != given.cx)) return size;
    const bool fitsHeight = size.cy == before.cy || size.cy == given.cy;
    return {after.cx, fitsHeight ? after.cy : size.cy};
}

bool isAsLargeAsWords(const RDTextObject& text) {
    if (keepsSize(text) || !text.isPlainText()) return false;
    const SIZE size = turnedWith(text, text.getSize());
    return size == text.sizeFromWords() || size == sizeOfWords(text, true);
}

void keepLinesWithin(RDTextObject& text, LONG width) {
    if (hasHeightOfLines(text)) letLinesGrow(text, {width, text.getSize().cy});
}

bool changeWords(RDTextObject& text, const std::function<void()>& change) {
    if (keepsSize(text)) {
        change();
        return true;
    }
    // Computes the size of the words before the change, because `sizeFromWords` is unknown for texts from
    // files.
    const SIZE before = sizeOfWords(text, text.isPlainText()), given = text.sizeFromWords(),
               size = turnedWith(text, text.getSize());
    const bool hadHeightOfLines = hasHeightOfLines(text);
    change();
    // Fits the width only if the text has no fields, because their width isn't known yet.
    const bool fitsWidth = text.isPlainText() && (size.cx == before.cx || size.cx == given.cx);
    const SIZE after = sizeOfWords(text, fitsWidth);
    SIZE fitted{-1, -1};
    if (fitsWidth) fitted.cx = std::max(size.cx, after.cx);
    if (size.cy == before.cy || size.cy == given.cy) fitted.cy = std::max(size.cy, after.cy);
    if (!text.isInFormatEvent()) text.setSizeFromWords(fitted);
    if (hadHeightOfLines && !fitsWidth) letLinesGrow(text, {size.cx, std::max(size.cy, fitted.cy)});
    const SIZE shown =
        turnedWith(text, {fitted.cx >= 0 ? fitted.cx : size.cx, fitted.cy >= 0 ? fitted.cy : size.cy});
    const POINT start = text.getPosition();
    const RECT rect{start.x, start.y, start.x + shown.cx, start.y + shown.cy};
    // Observes the text, because a notified host may delete it.
    const ObservedPtr<RDTextObject> living(&text);
    if (rect != text.getRect()) moveObject(text, rect);
    return bool(living);
}

}  // namespace varnock
