/*
 * Holds the paragraphs of a text and maps positions in the whole text to them. Text is added at
 * the end, line by line or as a part of another text, and fields are inserted at a position.
 * Searching and inserting depend on the paragraphs' lengths adding up without their ends, so both
 * must use the same way of counting. Changes in a paragraph reach this object through update(),
 * since it registers as a dependant of the paragraphs it appends.
 */
#include "model/text/text_content.h"

#include <algorithm>

#include "foundation/errors/error_chain.h"
#include "foundation/text/text_compare.h"
#include "platform/text/characters.h"

namespace varnock {

VARNOCK_STORED_CLASS_RECORD(RDTextContent, CZObjectWithDependencies)

namespace {

constexpr char16_t hardBlank = 0xA0;

}  // namespace

RDParagraph& RDTextContent::appendParagraph(std::unique_ptr<RDParagraph> paragraph) {
    paragraph->addDependant(this);
    // The reference stays valid when more paragraphs are appended, because the vector moves the
    // pointers and not the paragraphs.
    return *paragraphs_.emplace_back(std::move(paragraph));
}

void RDTextContent::removeParagraphAt(std::size_t index) {
    paragraphs_.erase(paragraphs_.begin() + static_cast<std::ptrdiff_t>(index));
}

void RDTextContent::truncate(std::size_t count) {
    while (paragraphs_.size() > count) paragraphs_.pop_back();
}

RDParagraphElement* RDTextContent::firstElement() const {
    const bool exists = !paragraphs_.empty() && !paragraphs_.front()->elements().empty();
    return exists ? paragraphs_.front()->elements().front().get() : nullptr;
}

bool RDTextContent::hasFieldElement() const {
    return std::ranges::any_of(paragraphs_,
                               [](const auto& paragraph) { return paragraph->hasFieldElement(); });
}

CString RDTextContent::getText(bool withLineBreaks) const {
    CString text;
    for (const auto& paragraph : paragraphs_) {
        // Compares the owning pointers, not the contents, to recognize the first paragraph.
        if (withLineBreaks && paragraph != paragraphs_.front()) text += u"\r\n";
        for (const auto& element : paragraph->elements()) text += element->getText();
    }
    // Replaces one character by one, so positions don't shift.
    text.replace(TextView(&hardBlank, 1), u" ");
    return text;
}

LONG RDTextContent::getLength() const {
    LONG length = 0;
    for (const auto& paragraph : paragraphs_) length += paragraph->getLength();
    return length;
}

bool RDTextContent::findText(TextView text, LONG& position, bool matchCase, bool wholeWord) const {
    // Takes the text without line breaks, because the position found must not count the ends of
    // paragraphs.
    const CString all = getText();
    const LONG start = std::clamp(position, 0, all.length());
    const LONG found =
        findWholeWord(all.view().substr(static_cast<std::size_t>(start)), text, matchCase, wholeWord);
    if (found < 0) return false;
    // The search began at `start`: a match at 3 in the rest behind position 4 is at 7.
    position = start + found;
    return true;
}

bool RDTextContent::insertElementAt(std::unique_ptr<RDFieldElement> element, LONG position) {
    if (paragraphs_.empty()) return false;
    std::size_t index = 0;
    // A position at the boundary stays at the end of the earlier paragraph. With lengths 5 and 8,
    // position 5 is the end of the first, and 7 becomes 2 in the second. The last paragraph takes
    // whatever is left.
    while (index + 1 < paragraphs_.size() && position > paragraphs_[index]->getLength()) {
        position -= paragraphs_[index++]->getLength();
    }
    paragraphs_[index]->insertElementAt(std::move(element), position);
    return true;
}

ErrorNumber RDTextContent::appendText(TextView text, bool endsLine) {
    // The last paragraph needs an element to take the style from, even if earlier paragraphs have
    // some.
    if (paragraphs_.empty() || paragraphs_.back()->elements().empty()) return setError(errors::notSupported);
    const RDParagraphElement& last = *paragraphs_.back()->elements().back();
    return appendStyledText(text, RDFontColour(last.font(), last.colour()), last.characterSpacing, endsLine);
}

ErrorNumber RDTextContent::appendStyledText(TextView text, const RDFontColour& fontColour,
                                            LONG characterSpacing, bool endsLine) {
    if (paragraphs_.empty()) return setError(errors::notSupported);
    for (;;) {
        const std::size_t length = std::min(text.find_first_of(u"\r\n"), text.size());
        RDParagraph& paragraph = *paragraphs_.back();
        // Sets the reading direction only in an empty paragraph, because existing words may have been
        // arranged for the current direction.
        if (paragraph.getLength() == 0)
            paragraph.format.rightToLeft = isReadFromRight(text.substr(0, length));
        // Adds an element for an empty line too, so that the paragraph keeps a style that
        // appendText() can continue.
        paragraph.addElement(
            std::make_unique<RDTextElement>(text.substr(0, length), fontColour, characterSpacing));
        if (length == text.size()) return errors::none;
        text.remove_prefix(length + newlineLength(text.substr(length)));
        // Without `endsLine`, "a\n" goes on and leaves a second paragraph with an empty run.
        if (text.empty() && endsLine) return errors::none;
        auto next = std::make_unique<RDParagraph>(paragraph.getReportDefinition());
        next->format = paragraph.format;
        appendParagraph(std::move(next));
    }
}

ErrorNumber RDTextContent::copyRange(const RDTextContent& source, LONG from, LONG to) {
    if (to < from || paragraphs_.empty()) return setError(errors::notSupported);
    if (to == from) return errors::none;
    LONG start = 0;
    bool isFirst = true;
    // The source must be another object, because appending paragraphs to the one being iterated
    // would invalidate the loop.
    for (const auto& paragraph : source.paragraphs_) {
        if (start >= to) break;
        const LONG end = start + paragraph->getLength();
        // Skips paragraphs before the range. An empty paragraph right at the beginning is part of the range.
        if (end < from || (end == from && end > start)) {
            start = end;
            continue;
        }
        // The first paragraph copied continues the current last one, which keeps its own format.
        // Later ones bring theirs along.
        if (!std::exchange(isFirst, false)) {
            auto next = std::make_unique<RDParagraph>(paragraph->getReportDefinition());
            next->format = paragraph->format;
            appendParagraph(std::move(next));
        }
        for (const auto& element : paragraph->elements()) {
            const LONG length = element->getLength();
            // `first` and `last` count from the beginning of the element. For a run at 4 with 6
            // units and the range 6 to 8, they are 2 and 4.
            const LONG first = std::max(from - start, 0);
            const LONG last = std::min(to - start, length);
            start += length;
            if (element->isField()) {
                if (first == 0 && last > 0) paragraphs_.back()->addElement(element->clone());
            } else if (first < last || length == 0) {
                paragraphs_.back()->addElement(
                    std::make_unique<RDTextElement>(element->getText().mid(first, std::max(last - first, 0)),
                                                    element->fontColour(), element->characterSpacing));
            }
        }
    }
    return errors::none;
}

ErrorNumber RDTextContent::setSection(const RDSection& section) {
    for (const auto& paragraph : paragraphs_) {
        // Paragraphs before the one that fails stay adapted.
        if (ErrorNumber error = paragraph->setSection(section)) return error;
    }
    return errors::none;
}

void RDTextContent::collectFields(FieldCollector& collector) const {
    for (const auto& paragraph : paragraphs_) paragraph->collectFields(collector);
}

void RDTextContent::update(CZObject*, DWORD hint1, WordParam hint2) {
    // Other hints end here and don't reach the dependants of the text.
    if (hint1 == hint::textElementChanged) notifyDependants(hint1, hint2);
}

}  // namespace varnock
