// Builds the paragraphs of a rich text from the pieces that a reader finds.
#pragma once

#include <optional>

#include "model/text/rich_text_document.h"
#include "model/text/text_height.h"

namespace varnock {

struct RichTextStyle {
    RichTextLooks looks;
    TextHeight height = TextHeight::line;
    bool isDeleted = false;  // by a tracked change
    ParagraphFormat paragraph;
    LONG lineSpacing = 0;
    bool isSpacingMultiple = false;
};

class RichTextBuilder {
public:
    explicit RichTextBuilder(std::vector<RichTextParagraph>& paragraphs) : paragraphs_(paragraphs) {}

    void addText(TextView text, const RichTextStyle& style);
    void endCell(const RichTextStyle& style);
    void endParagraph(const RichTextStyle& style);
    // Called instead of `endParagraph` if a tracked change has deleted the end of the paragraph. The next
    // text then continues this paragraph, which is kept even if it stays empty.
    void joinParagraphs() noexcept { line_.hasDeletions = false; }
    // Ends the last paragraph, even if the text has no mark for its end, and appends the footnotes.
    void finish(const RichTextStyle& style);

    // The texts that aren't part of the main text. Each of them may have several paragraphs.
    enum class Aside {
        label,  // the number or bullet of a list item; left out if blank
        box,    // a text box, which goes before the paragraph that contains it
        note    // a footnote, which goes behind the whole text
    };
    void beginAside(Aside kind);
    void endAside(const RichTextStyle& style);
    // Adds the number of a footnote: the next number in the main text, and the same one again in the note.
    void addNoteNumber(const RichTextStyle& style);

private:
    struct Line {
        std::vector<RichTextRun> runs;
        bool hasDeletions = false;
        // The style of the first cell in a table row, which applies to the whole row.
        std::optional<RichTextStyle> firstCell;
    };

    std::vector<RichTextParagraph>& paragraphs_;
    std::vector<RichTextParagraph> notes_;
    int noteCount_ = 0;
    Line line_;
    struct OpenAside {
        Aside kind;
        std::size_t firstParagraph;
        Line interrupted;
    };
    std::vector<OpenAside> asides_;
};

}  // namespace varnock
