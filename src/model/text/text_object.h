// A text object of a section. The text may contain fields.
#pragma once

#include "model/objects/report_object.h"
#include "model/text/text_content.h"
#include "model/text/text_layout.h"

namespace varnock {

enum class TextIndent : LONG { firstLine = 0, left = 1, right = 2 };

class RDTextObject : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDTextObject)

    // Creates an empty object for loading.
    RDTextObject() = default;
    RDTextObject(RDSection* section, const CString& text, LogicalFont* font, COLORREF colour);
    ~RDTextObject() override;

    const ReportObjectKind& kind() const override;
    void setContainerOwner(RDSection* section) override;

    // --- The text as a whole. Getters use the first paragraph or element, setters change all.
    CString getText(bool withLineBreaks = false) const;
    // Replaces the text, in the style of the first element. If that is a field, it stays in front of the new
    // text.
    void setText(const CString& text);
    LogicalFont* getFont() const;
    void setFont(LogicalFont* font);
    COLORREF getTextColour() const;
    void setTextColour(COLORREF colour);
    // Sets the font and colour of all elements, with the formulas for them.
    void setFontColourAll(const RDFontColour& fontColour);
    QVAlignment getHorAlignment() const;
    void setHorAlignment(QVAlignment alignment);
    bool getSuppressIfDuplicated() const {
        return temporary_.suppressIfDuplicated.value_or(suppressIfDuplicated_);
    }
    void setSuppressIfDuplicated(bool on);
    // 0 if there is no limit.
    WORD getMaxNumberOfLines() const { return temporary_.maxNumberOfLines.value_or(maxNumberOfLines_); }
    void setMaxNumberOfLines(WORD count);
    // Whether to leave out paragraphs that contain fields and are empty.
    bool getSuppressBlankFieldLines() const noexcept { return suppressBlankFieldLines_; }
    void setSuppressBlankFieldLines(bool on) noexcept { suppressBlankFieldLines_ = on; }

    // --- Setters that always change the content.
    LONG getIndent(TextIndent which) const;
    void setIndent(TextIndent which, LONG twips);
    LONG getLineSpacing(LineSpacingType& type) const;
    void setLineSpacing(LONG spacing, LineSpacingType type);
    LONG getCharacterSpacing() const;
    void setCharacterSpacing(LONG twips);

    // --- The content. Call `contentChanged` after changing it directly.
    RDTextContent& content() const noexcept { return *content_; }
    void setContent(CountedPtr<RDTextContent> content);
    void contentChanged() noexcept { layout_.reset(); }
    bool isPlainText() const { return !content_->hasFieldElement(); }

    // --- Embedded fields, in the order of the text.
    WORD countEmbeddedFieldElements() const;
    // Returns null past the end.
    RDFieldElement* getEmbeddedFieldElement(WORD index) const;
    bool insertFieldElement(RDFieldDefinition* field, LogicalFont* font, COLORREF colour, LONG position);
    // Must be called before each change of a field's font, colour or format. While the section is formatted,
    // such changes apply only to the current record.
    void beginElementChange(RDFieldElement& element);
    // Returns false if the text doesn't contain the element.
    bool removeElement(const RDParagraphElement& element);
    bool getElementPosition(const RDParagraphElement& element, LONG& start, LONG& end) const;

    // --- Size.
    // Lays out the text for the report's printer if necessary. Without a printer, `layout` is null.
    ErrorNumber getLayout(CountedPtr<const RDTextLayout>& layout) const;
    void setSize(const SIZE& size) override;
    // Returns the size that was last computed from the text. If the object's width or height differs, a host
    // has set it. Not saved.
    const SIZE& sizeFromWords() const noexcept { return sizeFromWords_; }
    void setSizeFromWords(const SIZE& size) noexcept { sizeFromWords_ = size; }
    // Whether `canGrow` is set only because the lines need more than the object's height. Not saved.
    bool growsForLines() const noexcept { return growsForLines_; }
    void setGrowsForLines(bool grows) noexcept { growsForLines_ = grows; }
    bool getNaturalSize(SIZE& size) const override;
    bool getBaseline(LONG& offset) const override;

    // The settings that a host has made in a format event. They apply only to the current record.
    struct Temporary {
        std::optional<CString> text;
        LogicalFontPtr font;
        std::optional<COLORREF> colour;
        std::optional<QVAlignment> alignment;
        std::optional<bool> suppressIfDuplicated;
        std::optional<WORD> maxNumberOfLines;
    };
    const Temporary& temporary() const noexcept { return temporary_; }

    bool isTextObject() const override { return true; }
    bool mayGrowWithContent() const override { return true; }
    void collectFields(FieldCollector& collector) const override;
    CString getNamePrefix() const override;
    CString getToolTipText() const override;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    void adaptToPrinter() override { layout_.reset(); }
    ErrorNumber settle() override;
    ErrorNumber finishReadingArchive() override;
    void releaseResources() override;
    void releaseTemporaryState() override;
    bool hasTemporaryState() const noexcept override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

    HRESULT exportToExchange(IOutsideReportObject* target) override;
    HRESULT importFromExchange(IOutsideReportObject* source, bool direct) override;
    HRESULT getExchangeClassId(CLSID& out) const override;

protected:
    static constexpr RecordKind textObjectRecord{.tag = 165, .width = LengthWidth::four};

    void fields(RecordFields& record, WORD& paragraphCount, bool isHeading = false);
    ErrorNumber saveContent(TslvStream& stream) const;
    ErrorNumber loadContent(TslvStream& stream, RDSection& section, WORD paragraphCount);

private:
    virtual bool isHeading() const { return false; }
    // `saveRest` and `loadRest` save and load the data of a subclass, which follows the text in the file.
    virtual ErrorNumber saveRest(TslvStream&) const { return errors::none; }
    virtual ErrorNumber loadRest(TslvStream&) { return errors::none; }
    void keepHeightOfPageCounts();
    void announceChange();
    // Adds an empty text in the default font if there is no element.
    void ensureFirstElement();
    template <class Change>
    void changeElements(Change&& change);
    template <class Change>
    void changeParagraphs(Change&& change);

    bool suppressIfDuplicated_ = false;
    bool suppressBlankFieldLines_ = false;
    WORD maxNumberOfLines_ = 0;
    CountedPtr<RDTextContent> content_ = makeContent();
    mutable CountedPtr<const RDTextLayout> layout_;
    LONG reservedValue_ = 0;  // saved, but not used
    SIZE sizeFromWords_{-1, -1};
    bool growsForLines_ = false;
    Temporary temporary_;
    // Whether a host has changed the font, colour or format of a field for the current record.
    bool hasShadowedElements_ = false;

    CountedPtr<RDTextContent> makeContent();
};

}  // namespace varnock
