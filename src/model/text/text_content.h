// The text of a report object: paragraphs of runs and fields. Positions count UTF-16 units. A field counts as
// two, the end of a paragraph as none.
#pragma once

#include "model/text/paragraph.h"

namespace varnock {

class RDTextContent : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(RDTextContent)

    // The reference count that CountedPtr uses.
    void addRef() noexcept { ++references_; }
    void release() noexcept {
        if (--references_ == 0) delete this;
    }

    const std::vector<std::unique_ptr<RDParagraph>>& paragraphs() const noexcept { return paragraphs_; }
    RDParagraph& appendParagraph(std::unique_ptr<RDParagraph> paragraph);
    void removeParagraphAt(std::size_t index);
    // Removes all but the first `count` paragraphs.
    void truncate(std::size_t count);
    void removeAll() { truncate(0); }

    template <class Visit>
    void forEachElement(Visit&& visit) const {
        for (const auto& paragraph : paragraphs_) {
            for (const auto& element : paragraph->elements()) visit(*element);
        }
    }
    // Returns null if the first paragraph is empty or missing.
    RDParagraphElement* firstElement() const;
    bool hasFieldElement() const;

    // Returns the text with "[]" for each field, and with ordinary blanks for non-breaking ones.
    CString getText(bool withLineBreaks = false) const;
    LONG getLength() const;
    // Searches from `position` on, and sets it to the occurrence found. Returns false if there is none.
    bool findText(TextView text, LONG& position, bool matchCase, bool wholeWord) const;

    // Returns false if there is no paragraph.
    bool insertElementAt(std::unique_ptr<RDFieldElement> element, LONG position);
    // Append text in the style of the last element (`appendText`) or in the given style (`appendStyledText`).
    // Each line break begins a new paragraph with the current one's format. With `endsLine`, a line break at
    // the end of the text is ignored. Fail with notSupported if there is nothing to append to.
    ErrorNumber appendText(TextView text, bool endsLine);
    ErrorNumber appendStyledText(TextView text, const RDFontColour& fontColour, LONG characterSpacing,
                                 bool endsLine);
    // Appends a part of another text. Copies a field completely if its first character is in the range.
    ErrorNumber copyRange(const RDTextContent& source, LONG from, LONG to);

    // Adapts the fields to the section that now contains the text. Stops at the first error.
    ErrorNumber setSection(const RDSection& section);
    void collectFields(FieldCollector& collector) const;

    // Passes on the notifications of the paragraphs.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream, RDReportDefinition& report, WORD paragraphCount);
    ErrorNumber loadArchive(CArchive& archive) override;
    void finishArchive(RDReportDefinition& report);

private:
    DWORD references_ = 0;
    std::vector<std::unique_ptr<RDParagraph>> paragraphs_;
};

}  // namespace varnock
