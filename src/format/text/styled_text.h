// A text as it is shown for one record: paragraphs of characters with their fonts and colours. It has no ties
// to the report, so it stays as it is whatever happens there.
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

// Most texts of a list have one paragraph in one style.
template <class Part>
using TextParts = std::vector<Part, ReusedAllocator<Part, 1000>>;

struct StyledParagraph {
    // Each begins where the one before it ends.
    struct Span {
        std::size_t end;
        TextStyle style;
    };

    ParagraphFormat format;
    // The first letter of the text says whether it is read from the right.
    bool followsLetters = false;
    std::u16string text;
    // At least one: an empty paragraph is as high as its font.
    TextParts<Span> spans;
    // Numbers, dates and times, in their order. A line doesn't end inside one that has room in the next,
    // except at blanks that aren't hard.
    struct Value {
        std::size_t begin, end;
        bool hasHardBlanks;
    };
    std::vector<Value> values{};
    // The value of a field goes on here after a line break: the design has no paragraph that begins here.
    bool goesOnWithValue = false;
};

class StyledText {
public:
    StyledText() = default;
    // Fields show as they do in the design.
    explicit StyledText(const RDTextContent& content) { appendContent(content); }
    // For the pages on which the text goes on.
    std::shared_ptr<const StyledText> share() &&;

    const TextParts<StyledParagraph>& paragraphs() const noexcept { return paragraphs_; }

    // `followsLetters`: the text comes from a record or a host, so nobody has put it in order for the format.
    void beginParagraph(const ParagraphFormat& format, const TextStyle& style, bool followsLetters = false);
    void removeLastParagraph() { paragraphs_.pop_back(); }
    // The value that was appended last began all paragraphs from this one on.
    void setGoesOnWithValue(std::size_t first);
    // To the last paragraph. Line breaks begin others of its format; CR and LF together are one.
    void append(TextView text, const TextStyle& style);
    // The last characters are one value. Blanks at its ends don't belong to it.
    void keepTogether(std::size_t length, bool hasHardBlanks);
    // Like `append`, for a text that may be RTF or HTML. Its first paragraph goes on with the last one here,
    // unless that is empty. HTML changes only what its markup names of the looks, and what can't be read as
    // either is appended as it is.
    void appendInterpreted(TextView text, TextFormat format, const TextStyle& style,
                           RDReportDefinition& report);

    // Hard blanks come as blanks.
    CString getText(bool withLineBreaks = false) const;

private:
    void appendContent(const RDTextContent& content, bool joinsLastParagraph = false);
    void appendToParagraph(TextView text, const TextStyle& style);

    TextParts<StyledParagraph> paragraphs_;
};

// Moves the position on to the next occurrence. Hard blanks count as blanks.
bool findShownText(TextView shown, TextView wanted, LONG& position, bool matchCase, bool wholeWord);

}  // namespace varnock
