// The elements of a paragraph: runs of text and fields, each with its own font and colour. Also its tab
// stops.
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

    // Returns the font and colour that a host has set for the current record, or else the stored ones.
    RDFontColour& fontColour() noexcept { return ofRecord_ ? *ofRecord_ : fontColour_; }
    const RDFontColour& fontColour() const noexcept { return ofRecord_ ? *ofRecord_ : fontColour_; }
    LogicalFont* font() const noexcept { return fontColour().font.get(); }
    COLORREF colour() const noexcept { return fontColour().colour; }
    // Changes the font, but not the formulas for font and colour.
    void setFont(LogicalFont* font) { fontColour().font = font; }
    void setColour(COLORREF colour) { fontColour().colour = colour; }

    virtual bool isText() const { return false; }
    virtual bool isField() const { return false; }
    virtual const CString& getText() const = 0;
    LONG getLength() const { return getText().length(); }
    // Appends the next element of the paragraph to this one. Returns false if they don't form one run.
    virtual bool merge(const RDParagraphElement& next) = 0;
    virtual std::unique_ptr<RDParagraphElement> clone() const = 0;
    // Called after the text has moved to another section.
    virtual ErrorNumber setSection(const RDSection&) { return errors::none; }
    virtual void collectFields(FieldCollector& collector) const;

    // Reads the next element of any kind. Sets `element` to null for a field that the report doesn't have.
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

    // The font and colour that a host has changed for the current record, or null.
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

// A field in a text. It counts as two characters, whatever its value.
class RDFieldElement : public RDParagraphElement {
    VARNOCK_RUNTIME_CLASS(RDFieldElement)

    RDFieldElement() = default;
    RDFieldElement(RDFieldDefinition* field, const RDFontColour& fontColour, const RDFieldFormat& format,
                   LONG characterSpacing = 0);
    // Uses the default format for values of the field's type.
    RDFieldElement(RDFieldDefinition* field, LogicalFont* font, COLORREF colour);
    RDFieldElement(const RDFieldElement& other);

    RDFieldDefinition* getFieldDefinition() const noexcept { return field_.get(); }
    void setFieldDefinition(RDFieldDefinition* field);
    // Returns a weak pointer, for users that may outlive the element.
    std::weak_ptr<RDFieldElement*> weakSelf() {
        if (!self_) self_ = std::make_shared<RDFieldElement*>(this);
        return self_;
    }
    // Returns the format that a host has set for the current record, or else the stored one.
    RDFieldFormat& fieldFormat() noexcept { return formatOfRecord_ ? *formatOfRecord_ : format_; }
    const RDFieldFormat& fieldFormat() const noexcept { return formatOfRecord_ ? *formatOfRecord_ : format_; }
    // Makes later changes of font, colour and format apply only to the current record, until `resumeLooks`
    // restores the stored ones.
    void shadowLooks();
    void resumeLooks() noexcept;
    // Changes the format as saving and reopening the report would change it.
    void settle();

    bool isField() const override { return true; }
    const CString& getText() const override;
    bool merge(const RDParagraphElement& next) override;
    std::unique_ptr<RDParagraphElement> clone() const override {
        return std::make_unique<RDFieldElement>(*this);
    }
    // Replaces a summary by that of the area pair that now contains the text.
    ErrorNumber setSection(const RDSection& section) override;
    void collectFields(FieldCollector& collector) const override;
    // Passes all notifications of the field on to the dependants.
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
