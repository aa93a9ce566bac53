// One paragraph of a text: its elements and its format.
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
    LONG lineSpacing = oneLine;  // in twips, or in 65536ths of a line's height for `multiple`
    LineSpacingType lineSpacingType = LineSpacingType::multiple;
    bool rightToLeft = false;

    QVAlignment alignment() const noexcept { return alignment_; }
    // Stores `standard` as `left`, because paragraphs have no standard alignment.
    void setAlignment(QVAlignment alignment) noexcept {
        alignment_ = alignment == QVAlignment::standard ? QVAlignment::left : alignment;
    }
    // Sorted by position. A new tab stop goes before others at the same position.
    const std::vector<RDTabStop>& tabStops() const noexcept { return tabStops_; }
    void insertTabStop(const RDTabStop& stop);
    // Replaces all tab stops, as if the new ones were inserted one after the other.
    void setTabStops(std::vector<RDTabStop> stops);
    // Returns the first tab stop beyond `x`, or null.
    const RDTabStop* findTabStop(LONG x) const;
    // Returns the first tab stop beyond `x` and up to `limit`. If none was set there, returns the next
    // default tab stop, or none if that is beyond `limit`.
    std::optional<RDTabStop> getNextTab(LONG x, LONG limit) const;

private:
    QVAlignment alignment_ = QVAlignment::left;
    std::vector<RDTabStop> tabStops_;
};

// A notification from an element of a text. The paragraph and the text pass it on to their own dependants.
struct TextChange {
    CZObject* sender;
    DWORD hint;
    WordParam detail;
};
namespace hint {
inline constexpr DWORD textElementChanged = 1081;  // sent with a pointer to a TextChange
}

class RDParagraph : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(RDParagraph)

    explicit RDParagraph(RDReportDefinition* report = nullptr) : report_(report) {}

    RDReportDefinition* getReportDefinition() const noexcept { return report_; }
    ParagraphFormat format;

    std::unique_ptr<RDParagraph> clone() const;

    const std::vector<std::unique_ptr<RDParagraphElement>>& elements() const noexcept { return elements_; }
    // Appends an element, or merges it into the last one if both form one run.
    void addElement(std::unique_ptr<RDParagraphElement> element);
    // Inserts a field at the character offset. Splits a text there.
    void insertElementAt(std::unique_ptr<RDFieldElement> element, LONG offset);
    // Removes an element. If it was the only one, puts an empty text with the same font and colour in its
    // place.
    void removeElementAt(std::size_t index);

    LONG getLength() const;
    bool hasFieldElement() const;
    ErrorNumber setSection(const RDSection& section);
    void collectFields(FieldCollector& collector) const;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // Finishes loading from an archive, once the whole report is loaded: its fonts aren't known earlier.
    void finishArchive(RDReportDefinition& report);

private:
    void insert(std::size_t index, std::unique_ptr<RDParagraphElement> element);
    void fields(RecordFields& record, WORD& tabStopCount, WORD& elementCount);

    RDReportDefinition* report_;
    std::vector<std::unique_ptr<RDParagraphElement>> elements_;
};

}  // namespace varnock
