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
    DWORD offset = 0;             // of its first character in the whole text
    bool isParagraphEnd = false;  // not wrapped: the last line before a line break or the end
};

// Where the next page goes on. The page formatter keeps it between pages.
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
    DWORD maximumLines = 0;  // of a growing text on all its pages; 0: as many as there are
    DWORD linesBefore = 0;   // on earlier pages
};

struct TextLayout {
    std::vector<FormattedTextLine> lines;
    LONG height = 0;         // of these lines
    bool continues = false;  // on the next page, from the start offset on
};

// The context has the font selected. Moves the start offset behind what was laid out.
void layoutLines(TextLayout& layout, TextView text, const TextBox& box, CZDrawContext& context,
                 DWORD& startOffset);

struct TextToken {
    enum class Kind : BYTE { word, blanks, newline };
    std::size_t start;
    std::size_t length;
    Kind kind;
};
// False at the end of the text.
bool nextTextToken(TextView text, std::size_t position, TextToken& token);
// How many characters of a word that is too wide stand in the width: at least one.
std::size_t charsThatFit(TextView word, CZDrawContext& context, LONG width);

}  // namespace varnock
