// Makes the paragraphs of a rich text from its pieces, as a reader finds them.
#pragma once

#include <optional>

#include "model/text/rich_text_document.h"
#include "model/text/text_height.h"

namespace varnock {

struct RichTextStyle {
    RichTextLooks looks;
    TextHeight height = TextHeight::line;
    bool isDeleted = false;  // by a recorded change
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
    // At a deleted end. An empty paragraph behind it is the author's own.
    void joinParagraphs() noexcept { line_.hasDeletions = false; }
    // The last paragraph needs no end of its own.
    void finish(const RichTextStyle& style);

    // Texts beside the text, which may have paragraphs of their own.
    enum class Aside {
        label,  // of a list; an empty one isn't shown
        box,    // stands before the paragraph that it hangs on
        note    // stands behind the whole text
    };
    void beginAside(Aside kind);
    void endAside(const RichTextStyle& style);
    // As it stands in the text and in the note.
    void addNoteNumber(const RichTextStyle& style);

private:
    struct Line {
        std::vector<RichTextRun> runs;
        bool hasDeletions = false;
        // A row of a table stands as its first cell does.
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
