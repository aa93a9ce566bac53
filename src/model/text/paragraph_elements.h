// What stands in a paragraph: runs of text and fields, each with a font and colour of its own, and tab stops.
#pragma once

#include <memory>

#include "fields/formats/field_format.h"
#include "fields/formats/font_colour_format.h"
#include "foundation/objects/dependants.h"

namespace varnock {

class ArchiveFields;
class FieldCollector;
class IOutsideTextElement;
class RDReportDefinition;
class RDSection;

class RDParagraphElement : public CZObjectWithDependencies {
    VARNOCK_RUNTIME_CLASS(RDParagraphElement)

    // What a host has set for the current record, else the stored ones.
    RDFontColour& fontColour() noexcept { return ofRecord_ ? *ofRecord_ : fontColour_; }
    const RDFontColour& fontColour() const noexcept { return ofRecord_ ? *ofRecord_ : fontColour_; }
    LogicalFont* font() const noexcept { return fontColour().font.get(); }
    COLORREF colour() const noexcept { return fontColour().colour; }
    // The formulas stay.
    void setFont(LogicalFont* font) { fontColour().font = font; }
    void setColour(COLORREF colour) { fontColour().colour = colour; }

    virtual bool isText() const { return false; }
    virtual bool isField() const { return false; }
    virtual const CString& getText() const = 0;
    LONG getLength() const { return getText().length(); }
    // Takes over an element that comes right behind this one, where both are one run; false when they aren't.
    virtual bool merge(const RDParagraphElement& next) = 0;
    virtual std::unique_ptr<RDParagraphElement> clone() const = 0;
    // The text came to stand in another section.
    virtual ErrorNumber setSection(const RDSection&) { return errors::none; }
    virtual void collectFields(FieldCollector& collector) const;

    // The next element, whatever its kind; none when its field is gone.
    static ErrorNumber read(TslvStream& stream, RDReportDefinition& report,
                            std::unique_ptr<RDParagraphElement>& element);
    ErrorNumber loadArchive(CArchive& archive) override;

    LONG characterSpacing = 0;  // twips

protected:
    RDParagraphElement() = default;
    RDParagraphElement(const RDFontColour& fontColour, LONG characterSpacing)
        : characterSpacing(characterSpacing), fontColour_(fontColour) {}
    RDParagraphElement(const RDParagraphElement& other)
        : CZObjectWithDependencies(other),
          characterSpacing(other.characterSpacing),
          fontColour_(other.fontColour()) {}
    RDParagraphElement& operator=(const RDParagraphElement&) = delete;

    ErrorNumber loadFontColour(TslvStream& stream, RDReportDefinition& report);
    const RDFontColour& storedFontColour() const noexcept { return fontColour_; }

    // What a host changes for the current record; none at other times.
    CountedPtr<RDFontColour> ofRecord_;

private:
    friend class RDParagraph;
    virtual ErrorNumber load(TslvStream& stream, RDReportDefinition& report) = 0;
    void scaleFont(RDReportDefinition& report);

    RDFontColour fontColour_;
};

class RDTextElement : public RDParagraphElement {
    VARNOCK_RUNTIME_CLASS(RDTextElement)

    RDTextElement() = default;
    RDTextElement(CString text, const RDFontColour& fontColour, LONG characterSpacing = 0)
        : RDParagraphElement(fontColour, characterSpacing), text_(std::move(text)) {}
    RDTextElement(CString text, LogicalFont* font, COLORREF colour, LONG characterSpacing = 0)
        : RDTextElement(std::move(text), RDFontColour(font, colour), characterSpacing) {}

    void setText(CString text) { text_ = std::move(text); }

    bool isText() const override { return true; }
    const CString& getText() const override { return text_; }
    bool merge(const RDParagraphElement& next) override;
    std::unique_ptr<RDParagraphElement> clone() const override {
        return std::make_unique<RDTextElement>(*this);
    }

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    ErrorNumber load(TslvStream& stream, RDReportDefinition& report) override;

    CString text_;
};

// Stands for two characters, whatever the field's value.
class RDFieldElement : public RDParagraphElement {
    VARNOCK_RUNTIME_CLASS(RDFieldElement)

    RDFieldElement() = default;
    RDFieldElement(RDFieldDefinition* field, const RDFontColour& fontColour, const RDFieldFormat& format,
                   LONG characterSpacing = 0);
    // With the format that values of the field have by themselves.
    RDFieldElement(RDFieldDefinition* field, LogicalFont* font, COLORREF colour);
    RDFieldElement(const RDFieldElement& other);

    RDFieldDefinition* getFieldDefinition() const noexcept { return field_.get(); }
    void setFieldDefinition(RDFieldDefinition* field);
    // For those that may outlive the element.
    std::weak_ptr<RDFieldElement*> weakSelf() {
        if (!self_) self_ = std::make_shared<RDFieldElement*>(this);
        return self_;
    }
    // What a host has set for the current record, else the stored one.
    RDFieldFormat& fieldFormat() noexcept { return formatOfRecord_ ? *formatOfRecord_ : format_; }
    const RDFieldFormat& fieldFormat() const noexcept { return formatOfRecord_ ? *formatOfRecord_ : format_; }
    // From now on, changes of its looks hold for the current record, until the stored ones are resumed.
    void shadowLooks();
    void resumeLooks() noexcept;
    // As `RDReportObject::settle`.
    void settle();

    bool isField() const override { return true; }
    const CString& getText() const override;
    bool merge(const RDParagraphElement& next) override;
    std::unique_ptr<RDParagraphElement> clone() const override {
        return std::make_unique<RDFieldElement>(*this);
    }
    // A summary becomes that of the area pair in which it stands now.
    ErrorNumber setSection(const RDSection& section) override;
    void collectFields(FieldCollector& collector) const override;
    // The dependants hear of everything that the field tells.
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    ErrorNumber load(TslvStream& stream, RDReportDefinition& report) override;
    void takeUsersFormat();

    FieldReference field_{FieldClaim::use, this};
    RDFieldFormat format_;
    CountedPtr<RDFieldFormat> formatOfRecord_;
    std::shared_ptr<RDFieldElement*> self_;
};

class RDTabStop : public CZObject {
    VARNOCK_RUNTIME_CLASS(RDTabStop)

    static constexpr LONG left = 1;
    static constexpr LONG centred = 2;
    static constexpr LONG right = 3;
    static constexpr LONG decimal = 5;

    RDTabStop() = default;
    explicit RDTabStop(LONG position, LONG alignment = left) : position(position), alignment(alignment) {}

    LONG position = 0;  // twips
    LONG alignment = left;

    void fields(RecordFields& record);
    ErrorNumber loadArchive(CArchive& archive) override;
};

}  // namespace varnock
