// A rich text (RTF) as a document of paragraphs and runs. Everything but text and its formatting is left out.
#pragma once

#include <vector>

#include "foundation/drawing/font_description.h"
#include "foundation/errors/error_number.h"
#include "model/text/paragraph.h"

namespace varnock {

struct RichTextLooks {
    FontDescription font;
    COLORREF colour = 0;
    bool isHidden = false;

    friend bool operator==(const RichTextLooks&, const RichTextLooks&) = default;
};

struct RichTextRun {
    CString text;
    RichTextLooks looks;
};

struct RichTextParagraph {
    ParagraphFormat format;
    std::vector<RichTextRun> runs;  // at least one, which may be empty
};

struct RichTextDocument {
    std::vector<RichTextParagraph> paragraphs;

    // Parses an RTF text. A line break within a paragraph begins a new one with the same format. Fails with
    // wrongVersion if the text isn't RTF, or if its groups are nested too deeply.
    ErrorNumber read(TextView text);
};

}  // namespace varnock
