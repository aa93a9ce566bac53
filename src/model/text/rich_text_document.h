// Rich text (RTF) as a document of paragraphs and runs; what isn't text or its looks is left out.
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

    // Line breaks within paragraphs begin new ones of the same format. wrongVersion for what isn't RTF, and
    // for groups that are nested without measure.
    ErrorNumber read(TextView text);
};

}  // namespace varnock
