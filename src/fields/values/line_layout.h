// Breaks long texts into lines, page by page.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"
#include "platform/text/string.h"

namespace varnock {

class CZDrawContext;
class RDStringFieldFormatInstance;

struct FormattedTextLine {
    CString text;
    DWORD offset = 0;             // of the line's first character in the whole text
    bool isParagraphEnd = false;  // not wrapped: the last line before a line break or the end
};

// Where a text continues on the next page. The page formatter stores this between pages.
struct TextContinuation {
    DWORD startOffset = 0;
    DWORD linesBefore = 0;
    LONG heightBefore = 0;
};

struct TextBox {
    LONG width = 0;
    LONG height = 0;
    bool canGrow = false;
    LONG pageRoom = 0;
    LONG lineHeight = 0;
    LONG firstLineIndent = 0;
    LONG leftIndent = 0;
    LONG rightIndent = 0;
    DWORD maximumLines = 0;  // for a growing text on all its pages; 0 means no limit
    DWORD linesBefore = 0;   // on earlier pages
};

struct TextLayout {
    std::vector<FormattedTextLine> lines;
    LONG height = 0;         // of `lines`
    bool continues = false;  // whether the rest of the text continues on the next page
};

// Breaks the text into lines, beginning at `startOffset`, which then moves to the end of these lines. The
// font must be selected in `context`.
void layoutLines(TextLayout& layout, TextView text, const TextBox& box, CZDrawContext& context,
                 DWORD& startOffset);

struct TextToken {
    enum class Kind : BYTE { word, blanks, newline };
    std::size_t start;
    std::size_t length;
    Kind kind;
};
// Gets the token at `position`. Returns false at the end of the text.
bool nextTextToken(TextView text, std::size_t position, TextToken& token);
// Returns how many characters of a word that is too wide fit into the width, but at least one.
std::size_t charsThatFit(TextView word, CZDrawContext& context, LONG width);

}  // namespace varnock
