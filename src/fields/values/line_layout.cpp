#include "fields/values/line_layout.h"

#include <algorithm>

#include "foundation/drawing/draw_context.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

// Replaces each tab with a blank, because tabs are as wide as blanks.
CString withBlanksForTabs(TextView text) {
    CString result(text);
    if (text.find(u'\t') != TextView::npos) result.replace(u"\t", u" ");
    return result;
}

class LineBreaker {
public:
    LineBreaker(TextLayout& layout, TextView text, const TextBox& box, CZDrawContext& context,
                DWORD& startOffset)
        : layout_(layout), text_(text), box_(box), context_(context), startOffset_(startOffset) {}

    void run() {
        position_ = lineStart_ = std::min<std::size_t>(startOffset_, text_.size());
        // Uses `firstLineIndent` only on the first page.
        x_ = position_ == 0 ? box_.firstLineIndent : box_.leftIndent;
        TextToken token;
        while (nextTextToken(text_.substr(0, position_ + maxTokenLength), position_, token)) {
            if (!take(token)) return;
        }
        if (position_ > lineStart_) addLine(position_, false);
    }

private:
    // The longest part of a word that is measured at once. No line has so many characters, and without a
    // limit an endless word would be measured again for each of its lines.
    static constexpr std::size_t maxTokenLength = 1024;

    bool isEmpty() const noexcept { return position_ == lineStart_; }

    // Adds the token to the line, or begins a new line. Returns false if no further line may follow.
    bool take(const TextToken& token) {
        const std::size_t end = token.start + token.length;
        if (token.kind == TextToken::Kind::newline) {
            const std::size_t lineEnd = position_;
            position_ = end;
            return addLine(lineEnd, true);
        }
        if (token.kind == TextToken::Kind::blanks && isEmpty() && continuesWrappedLine()) {
            position_ = lineStart_ = end;
            startOffset_ = static_cast<DWORD>(end);
            return true;
        }
        const TextView characters = text_.substr(token.start, token.length);
        const LONG width = widthOf(characters, token.kind);
        // Lets blanks before a line break extend past the edge, because they are invisible.
        const bool hangs =
            token.kind == TextToken::Kind::blanks && (end == text_.size() || isLineBreak(text_[end]));
        if (hangs || std::int64_t{box_.rightIndent} + width + x_ <= box_.width) {
            x_ += width;
            position_ = end;
            return true;
        }
        const bool holdsSomething = x_ != box_.leftIndent || !isEmpty();
        const bool mayGoOn = box_.canGrow || layout_.height + box_.lineHeight < box_.height;
        if (holdsSomething && mayGoOn) return addLine(position_, false);
        position_ =
            token.kind == TextToken::Kind::blanks
                ? end
                : token.start + charsThatFit(characters, context_, box_.width - box_.rightIndent - x_);
        return addLine(position_, false);
    }

    LONG widthOf(TextView characters, TextToken::Kind kind) {
        if (kind == TextToken::Kind::word) return context_.getTextExtent(characters).cx;
        return context_.getTextExtent(withBlanksForTabs(characters)).cx;
    }

    bool continuesWrappedLine() const {
        if (!layout_.lines.empty()) return !layout_.lines.back().isParagraphEnd;
        return lineStart_ > 0 && !isLineBreak(text_[lineStart_ - 1]);
    }

    // Ends the current line. The next line begins at `position_`. Returns false if no further line may
    // follow.
    bool addLine(std::size_t end, bool isParagraphEnd) {
        const TextView characters = text_.substr(lineStart_, end - lineStart_);
        const bool isLast = isParagraphEnd || characters.empty() || end == text_.size();
        const LONG pageHeight = layout_.height + box_.lineHeight;
        // Moves a line that doesn't fit to the next page, unless it is the text's first line on this page.
        if (pageHeight > box_.pageRoom && !layout_.lines.empty() &&
            (box_.canGrow || box_.height > box_.pageRoom)) {
            layout_.continues = true;
            return false;
        }
        layout_.lines.push_back({withBlanksForTabs(isLast ? characters : withoutTrailingBlanks(characters)),
                                 static_cast<DWORD>(lineStart_), isLast});
        layout_.height = pageHeight;
        lineStart_ = position_;
        startOffset_ = static_cast<DWORD>(position_);
        x_ = box_.leftIndent;
        return goesOn();
    }

    bool goesOn() {
        if (!box_.canGrow && layout_.height > box_.height) return false;
        if (layout_.height > box_.pageRoom) {
            layout_.continues = position_ < text_.size() && (box_.canGrow || box_.height > box_.pageRoom);
            return false;
        }
        return !(box_.canGrow && box_.maximumLines > 0 &&
                 layout_.lines.size() + box_.linesBefore >= box_.maximumLines);
    }

    TextLayout& layout_;
    TextView text_;
    const TextBox& box_;
    CZDrawContext& context_;
    DWORD& startOffset_;
    std::size_t position_ = 0;   // the end of the text that is laid out so far
    std::size_t lineStart_ = 0;  // the start of the current line
    LONG x_ = 0;
};

}  // namespace

void layoutLines(TextLayout& layout, TextView text, const TextBox& box, CZDrawContext& context,
                 DWORD& startOffset) {
    layout = {};
    LineBreaker(layout, text, box, context, startOffset).run();
}

bool nextTextToken(TextView text, std::size_t position, TextToken& token) {
    if (position >= text.size()) return false;
    token.start = position;
    token.length = newlineLength(text.substr(position));
    token.kind = TextToken::Kind::newline;
    if (token.length > 0) return true;
    const bool isBlank = isBlankChar(text[position]);
    token.kind = isBlank ? TextToken::Kind::blanks : TextToken::Kind::word;
    std::size_t end = position + 1;
    while (end < text.size() && !isLineBreak(text[end]) && isBlankChar(text[end]) == isBlank) ++end;
    token.length = end - position;
    return true;
}

std::size_t charsThatFit(TextView word, CZDrawContext& context, LONG width) {
    std::vector<LONG> ends(word.size());
    SIZE size;
    if (!context.getCharacterPositions(word, ends, size)) return 1;
    auto fitting = static_cast<std::size_t>(
        std::ranges::find_if(ends, [width](LONG end) { return end > width; }) - ends.begin());
    fitting = std::max<std::size_t>(std::min(fitting, word.size() - 1), 1);
    // Keeps the two halves of a surrogate pair together.
    if (fitting < word.size() && isLowSurrogate(word[fitting]))
        return fitting > 1 ? fitting - 1 : fitting + 1;
    return fitting;
}

}  // namespace varnock
