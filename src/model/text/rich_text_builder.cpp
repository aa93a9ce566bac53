/*
 * Collects styled pieces of text as runs in `line_` and turns each finished line into a paragraph.
 * An aside interrupts the current line: `beginAside` puts that line on a stack, the aside fills a
 * fresh one, and `endAside` brings the old one back. Paragraphs of a box stay where they are,
 * those of a note move to `notes_`, and the runs of a label join the restored line. `finish` has
 * to come last, because it closes open asides before it appends the notes.
 */
#include "model/text/rich_text_builder.h"

#include <algorithm>
#include <string>

#include "platform/text/code_page.h"

namespace varnock {

namespace {

void setLineSpacing(RichTextParagraph& paragraph, const RichTextStyle& style) {
    constexpr std::int64_t oneLine = 240;
    const std::int64_t spacing = style.lineSpacing;
    ParagraphFormat& format = paragraph.format;
    if (spacing == 0) return;
    if (style.isSpacingMultiple) {
        // A spacing of 360 gives 360 / 240, that is 1.5 times `ParagraphFormat::oneLine`. The
        // product is formed in 64 bits and then capped to fit a LONG.
        format.lineSpacing = static_cast<LONG>(
            std::min<std::int64_t>(std::abs(spacing) * ParagraphFormat::oneLine / oneLine, 0x7FFFFFFF));
        return;
    }
    // A positive spacing is only a minimum. Keeps the usual line spacing if the largest font needs more.
    const auto sizeOf = [](const RichTextRun& run) { return run.looks.font.size; };
    const std::int64_t largest = std::ranges::max(paragraph.runs, {}, sizeOf).looks.font.size;
    // The limit is 1.2 times the largest font size. For a size of 240 that's 288, so 287 is
    // dropped and 288 becomes exact. A negative spacing is exact at any size.
    if (spacing > 0 && spacing * 5 < largest * 6) return;
    format.lineSpacing = static_cast<LONG>(std::abs(spacing));
    format.lineSpacingType = LineSpacingType::exact;
}

}  // namespace

void RichTextBuilder::addText(TextView text, const RichTextStyle& style) {
    if (text.empty()) return;
    if (style.isDeleted) {
        line_.hasDeletions = true;
        return;
    }
    if (line_.runs.empty() || line_.runs.back().looks != style.looks) line_.runs.push_back({{}, style.looks});
    line_.runs.back().text += atHeight(text, style.height);
}

void RichTextBuilder::endCell(const RichTextStyle& style) {
    if (!line_.firstCell && !style.isDeleted) line_.firstCell = style;
    // The blank keeps cells apart where a text ends just before a tab stop.
    addText(u" \t", style);
}

void RichTextBuilder::endParagraph(const RichTextStyle& style) {
    Line line = std::exchange(line_, {});
    if (line.runs.empty()) {
        // A line whose text was all deleted leaves no paragraph, whereas a line that was empty
        // from the start does.
        if (line.hasDeletions) return;
        // `setLineSpacing` takes the maximum over the runs, so there has to be one.
        line.runs.push_back({{}, style.looks});
    }
    const RichTextStyle& setAs = line.firstCell ? *line.firstCell : style;
    RichTextParagraph& paragraph = paragraphs_.emplace_back();
    paragraph.format = setAs.paragraph;
    paragraph.runs = std::move(line.runs);
    setLineSpacing(paragraph, setAs);
    // Limits the indents, because text beyond the edges of the text object would be cut off.
    ParagraphFormat& format = paragraph.format;
    format.rightIndent = std::max(format.rightIndent, 0);
    format.leftIndent = std::max(format.leftIndent, 0);
    // Relies on the left indent limited just before: if that is 200, a first line indent of -500
    // becomes -200.
    format.firstLineIndent = std::max(format.firstLineIndent, -format.leftIndent);
}

void RichTextBuilder::finish(const RichTextStyle& style) {
    while (!asides_.empty()) endAside(style);
    if (!line_.runs.empty()) endParagraph(style);
    std::ranges::move(notes_, std::back_inserter(paragraphs_));
}

void RichTextBuilder::beginAside(Aside kind) {
    asides_.push_back({kind, paragraphs_.size(), std::exchange(line_, {})});
}

void RichTextBuilder::endAside(const RichTextStyle& style) {
    OpenAside aside = std::move(asides_.back());
    asides_.pop_back();
    std::vector<RichTextRun> label;
    if (aside.kind == Aside::label) {
        label = std::move(line_.runs);
    } else if (!line_.runs.empty()) {
        endParagraph(style);
    }
    if (aside.kind == Aside::note) {
        // Takes all paragraphs completed since the note began, including those of boxes inside it.
        const auto first = paragraphs_.begin() + static_cast<std::ptrdiff_t>(aside.firstParagraph);
        notes_.insert(notes_.end(), std::make_move_iterator(first),
                      std::make_move_iterator(paragraphs_.end()));
        paragraphs_.erase(first, paragraphs_.end());
    }
    line_ = std::move(aside.interrupted);
    const auto isBlank = [](const RichTextRun& run) {
        return run.text.view().find_first_not_of(u" \t") == TextView::npos;
    };
    if (!std::ranges::all_of(label, isBlank)) std::ranges::move(label, std::back_inserter(line_.runs));
}

void RichTextBuilder::addNoteNumber(const RichTextStyle& style) {
    const bool isInNote = !asides_.empty() && asides_.back().kind == Aside::note;
    addText(fromUtf8(std::to_string(isInNote ? noteCount_ : ++noteCount_)), style);
}

}  // namespace varnock
