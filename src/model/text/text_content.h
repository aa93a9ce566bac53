// A text as report objects show it: paragraphs of runs and fields. Positions count UTF-16 units, fields as
// two, and nothing between paragraphs.
#pragma once

#include "model/text/paragraph.h"

namespace varnock {

class RDTextContent : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(RDTextContent)

    // Shared by CountedPtr.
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
    // None when there is no text.
    RDParagraphElement* firstElement() const;
    bool hasFieldElement() const;

    // Fields show as "[]", and hard blanks as blanks.
    CString getText(bool withLineBreaks = false) const;
    LONG getLength() const;
    // Moves the position on to the next occurrence.
    bool findText(TextView text, LONG& position, bool matchCase, bool wholeWord) const;

    // False without a paragraph.
    bool insertElementAt(std::unique_ptr<RDFieldElement> element, LONG position);
    // To the end, as the last element looks or as given; line breaks begin paragraphs of the last one's
    // format. `endsLine`: a break at the end begins none. notSupported without a paragraph.
    ErrorNumber appendText(TextView text, bool endsLine);
    ErrorNumber appendStyledText(TextView text, const RDFontColour& fontColour, LONG characterSpacing,
                                 bool endsLine);
    // A part of another text. A field that the range reaches comes as a whole, unless the range begins inside
    // it.
    ErrorNumber copyRange(const RDTextContent& source, LONG from, LONG to);

    // The text stands in another section; the first error ends the walk.
    ErrorNumber setSection(const RDSection& section);
    void collectFields(FieldCollector& collector) const;

    // Passes on what its paragraphs announce.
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
