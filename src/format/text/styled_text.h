// A text as it is shown for one record: paragraphs of characters with their fonts and colours. It doesn't
// point into the report, so changes of the report don't affect it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "model/text/paragraph.h"
#include "model/text/text_style.h"
#include "platform/memory/reused_memory.h"

namespace varnock {

class RDTextContent;
enum class TextFormat : LONG;

// A vector for the parts of a text. It reuses memory for single parts, because most texts in a list have one
// paragraph in one style.
template <class Part>
using TextParts = std::vector<Part, ReusedAllocator<Part, 1000>>;

struct StyledParagraph {
    // A part in one style. It begins where the previous one ends.
    struct Span {
        std::size_t end;
        TextStyle style;
    };

    ParagraphFormat format;
    // Whether the first letter of the text determines the reading direction.
    bool followsLetters = false;
    std::u16string text;
    // There is at least one span, because an empty paragraph is as high as its font.
    TextParts<Span> spans;
    // A number, date or time in the paragraph. Lines divide it only if it is wider than a line or, if
    // `hasHardBlanks` is false, at its blanks.
    struct Value {
        std::size_t begin, end;
        bool hasHardBlanks;
    };
    std::vector<Value> values{};
    // Whether the paragraph comes from a line break in a field's value and not from the design.
    bool goesOnWithValue = false;
};

class StyledText {
public:
    StyledText() = default;
    // Creates the text of the design, in which fields are shown as placeholders.
    explicit StyledText(const RDTextContent& content) { appendContent(content); }
    // Moves the text to a shared object, for the pages on which it continues.
    std::shared_ptr<const StyledText> share() &&;

    const TextParts<StyledParagraph>& paragraphs() const noexcept { return paragraphs_; }

    // With `followsLetters`, the text itself determines the reading direction. Used for texts from records
    // and hosts, for which nobody has set a direction in the format.
    void beginParagraph(const ParagraphFormat& format, const TextStyle& style, bool followsLetters = false);
    void removeLastParagraph() { paragraphs_.pop_back(); }
    // Marks the paragraphs from `first` on as coming from line breaks in a field's value (`goesOnWithValue`).
    void setGoesOnWithValue(std::size_t first);
    // Appends to the last paragraph. Each line break begins a new paragraph with the same format; CR and LF
    // together are one line break.
    void append(TextView text, const TextStyle& style);
    // Marks the last `length` characters as one value, without the blanks at its ends.
    void keepTogether(std::size_t length, bool hasHardBlanks);
    // Appends a plain, RTF or HTML text. RTF or HTML that can't be read is appended as plain text. The first
    // paragraph continues the last one, unless that is empty. HTML changes only the formats that its markup
    // names.
    void appendInterpreted(TextView text, TextFormat format, const TextStyle& style,
                           RDReportDefinition& report);

    // Returns the text with normal instead of non-breaking spaces.
    CString getText(bool withLineBreaks = false) const;

private:
    void appendContent(const RDTextContent& content, bool joinsLastParagraph = false);
    void appendToParagraph(TextView text, const TextStyle& style);

    TextParts<StyledParagraph> paragraphs_;
};

// Moves `position` to the next match. Non-breaking spaces match normal ones.
bool findShownText(TextView shown, TextView wanted, LONG& position, bool matchCase, bool wholeWord);

}  // namespace varnock
