#include "format/text/styled_text.h"

#include <algorithm>

#include "fields/formats/format_types.h"
#include "foundation/errors/error_chain.h"
#include "foundation/errors/machine_failures.h"
#include "foundation/text/text_compare.h"
#include "model/text/html_reader.h"
#include "model/text/rich_text_content.h"
#include "model/text/text_content.h"
#include "platform/text/characters.h"

namespace varnock {

namespace {

constexpr char16_t hardBlank = u'\u00A0';

}  // namespace

std::shared_ptr<const StyledText> StyledText::share() && {
    return std::allocate_shared<StyledText>(ReusedAllocator<StyledText, 1000>(), std::move(*this));
}

void StyledText::beginParagraph(const ParagraphFormat& format, const TextStyle& style, bool followsLetters) {
    // Copies the arguments first, because they may belong to a paragraph that moves when the list grows.
    StyledParagraph paragraph{format, followsLetters, {}, {}};
    paragraph.spans.push_back({0, style});
    paragraphs_.push_back(std::move(paragraph));
}

void StyledText::setGoesOnWithValue(std::size_t first) {
    for (; first < paragraphs_.size(); ++first) paragraphs_[first].goesOnWithValue = true;
}

void StyledText::appendToParagraph(TextView text, const TextStyle& style) {
    if (text.empty()) return;
    StyledParagraph& paragraph = paragraphs_.back();
    if (paragraph.text.empty() && paragraph.spans.front().style != style) paragraph.spans.clear();
    paragraph.text += text;
    if (paragraph.followsLetters) paragraph.format.rightToLeft = isReadFromRight(paragraph.text);
    if (!paragraph.spans.empty() && paragraph.spans.back().style == style) {
        paragraph.spans.back().end = paragraph.text.size();
    } else {
        paragraph.spans.push_back({paragraph.text.size(), style});
    }
}

void StyledText::append(TextView text, const TextStyle& style) {
    for (;;) {
        const auto end = static_cast<std::size_t>(std::ranges::find_if(text, beginsNewLine) - text.begin());
        appendToParagraph(text.substr(0, end), style);
        if (end == text.size()) return;
        text.remove_prefix(end);
        text.remove_prefix(std::max<std::size_t>(newlineLength(text), 1));
        beginParagraph(paragraphs_.back().format, style, paragraphs_.back().followsLetters);
    }
}

void StyledText::keepTogether(std::size_t length, bool hasHardBlanks) {
    StyledParagraph& paragraph = paragraphs_.back();
    const TextView text = paragraph.text;
    const std::size_t first = text.find_first_not_of(u' ', text.size() - std::min(length, text.size()));
    if (first != TextView::npos)
        paragraph.values.push_back({first, text.find_last_not_of(u' ') + 1, hasHardBlanks});
}

void StyledText::appendContent(const RDTextContent& content, bool joinsLastParagraph) {
    for (const auto& paragraph : content.paragraphs()) {
        if (paragraph->elements().empty()) continue;
        if (!std::exchange(joinsLastParagraph, false)) {
            beginParagraph(paragraph->format, TextStyle::of(*paragraph->elements().front()));
        }
        for (const auto& element : paragraph->elements()) append(element->getText(), TextStyle::of(*element));
    }
}

void StyledText::appendInterpreted(TextView text, TextFormat format, const TextStyle& style,
                                   RDReportDefinition& report) {
    if (format == TextFormat::standard || !style.font) return append(text, style);
    const CountedPtr<RDTextContent> content(new RDTextContent);
    const ErrorNumber error = format == TextFormat::rtf
                                  ? interpretRichText(*content, text, report)
                                  : interpretHtml(*content, text, paragraphs_.back().format, style, report);
    // Appends a text unchanged if it can't be read as RTF or HTML. Throws if only memory or another resource
    // is lacking, so that valid text doesn't appear as its markup.
    if (isFailureOfMachine(error) || error == errors::resourcesExhausted) throwCurrentError();
    if (error) return append(text, style);
    if (!content->firstElement()) return;
    const bool joins = !paragraphs_.back().text.empty();
    if (!joins) removeLastParagraph();
    appendContent(*content, joins);
}

CString StyledText::getText(bool withLineBreaks) const {
    std::u16string text;
    for (const StyledParagraph& paragraph : paragraphs_) {
        if (withLineBreaks && &paragraph != &paragraphs_.front()) text += u"\r\n";
        text += paragraph.text;
    }
    std::ranges::replace(text, hardBlank, u' ');
    return CString(text);
}

bool findShownText(TextView shown, TextView wanted, LONG& position, bool matchCase, bool wholeWord) {
    std::u16string text(shown);
    std::ranges::replace(text, hardBlank, u' ');
    for (auto from = static_cast<std::size_t>(std::max<LONG>(position, 0)); from < text.size(); ++from) {
        const LONG found = findWholeWord(TextView(text).substr(from), wanted, matchCase, wholeWord);
        if (found < 0) return false;
        // For whole words, also checks the character before the position at which the search began.
        if (found > 0 || from == 0 || !wholeWord || !isAlphaChar(text[from - 1])) {
            position = static_cast<LONG>(from) + found;
            return true;
        }
    }
    return false;
}

}  // namespace varnock
