// One paragraph of a text: its elements, and how it is set.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "fields/formats/format_types.h"
#include "model/text/paragraph_elements.h"

namespace varnock {

class RDReportObject;

struct ParagraphFormat {
    static constexpr LONG oneLine = 0x10000;

    LONG leftIndent = 0;  // twips
    LONG rightIndent = 0;
    LONG firstLineIndent = 0;
    LONG lineSpacing = oneLine;  // as a 16.16 multiple of the line's height, or exactly in twips
    LineSpacingType lineSpacingType = LineSpacingType::multiple;
    bool rightToLeft = false;

    QVAlignment alignment() const noexcept { return alignment_; }
    // Paragraphs have no standard alignment of their own: they stand left.
    void setAlignment(QVAlignment alignment) noexcept {
        alignment_ = alignment == QVAlignment::standard ? QVAlignment::left : alignment;
    }
    // In the order of their positions; a new one before others at the same place.
    const std::vector<RDTabStop>& tabStops() const noexcept { return tabStops_; }
    void insertTabStop(const RDTabStop& stop);
    // As if they were inserted one after the other.
    void setTabStops(std::vector<RDTabStop> stops);
    // The first one beyond x, or none.
    const RDTabStop* findTabStop(LONG x) const;
    // Behind the last tab stop, further ones stand at regular distances; none beyond the limit.
    std::optional<RDTabStop> getNextTab(LONG x, LONG limit) const;

private:
    QVAlignment alignment_ = QVAlignment::left;
    std::vector<RDTabStop> tabStops_;
};

// A change that an element announced, as the dependants of its paragraph and of the text get it.
struct TextChange {
    CZObject* sender;
    DWORD hint;
    WordParam detail;
};
namespace hint {
inline constexpr DWORD textElementChanged = 1081;  // detail: the TextChange
}

class RDParagraph : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(RDParagraph)

    explicit RDParagraph(RDReportDefinition* report = nullptr) : report_(report) {}

    RDReportDefinition* getReportDefinition() const noexcept { return report_; }
    ParagraphFormat format;

    std::unique_ptr<RDParagraph> clone() const;

    const std::vector<std::unique_ptr<RDParagraphElement>>& elements() const noexcept { return elements_; }
    // At the end, joined with the last element where both are one run.
    void addElement(std::unique_ptr<RDParagraphElement> element);
    // At the character offset; a text there is divided.
    void insertElementAt(std::unique_ptr<RDFieldElement> element, LONG offset);
    // A paragraph keeps an empty text of the same looks when its last element goes.
    void removeElementAt(std::size_t index);

    LONG getLength() const;
    bool hasFieldElement() const;
    ErrorNumber setSection(const RDSection& section);
    void collectFields(FieldCollector& collector) const;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // After an archive, when the whole report is there: only then its fonts are known.
    void finishArchive(RDReportDefinition& report);

private:
    void insert(std::size_t index, std::unique_ptr<RDParagraphElement> element);
    void fields(RecordFields& record, WORD& tabStopCount, WORD& elementCount);

    RDReportDefinition* report_;
    std::vector<std::unique_ptr<RDParagraphElement>> elements_;
};

}  // namespace varnock
