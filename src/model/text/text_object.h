// A block of text in a section, with fields in it where the report wants them.
#pragma once

#include "model/objects/report_object.h"
#include "model/text/text_content.h"
#include "model/text/text_layout.h"

namespace varnock {

enum class TextIndent : LONG { firstLine = 0, left = 1, right = 2 };

class RDTextObject : public RDReportObject {
    VARNOCK_RUNTIME_CLASS(RDTextObject)

    // For reading.
    RDTextObject() = default;
    RDTextObject(RDSection* section, const CString& text, LogicalFont* font, COLORREF colour);
    ~RDTextObject() override;

    const ReportObjectKind& kind() const override;
    void setContainerOwner(RDSection* section) override;

    // --- The text as a whole. What a host sets while the section is formatted holds for that record; the
    // content stays. Getters answer for the first paragraph and its first element, setters change all.
    CString getText(bool withLineBreaks = false) const;
    // Looks as the first element did. A field that stands first stays in front.
    void setText(const CString& text);
    LogicalFont* getFont() const;
    void setFont(LogicalFont* font);
    COLORREF getTextColour() const;
    void setTextColour(COLORREF colour);
    // With the formulas.
    void setFontColourAll(const RDFontColour& fontColour);
    QVAlignment getHorAlignment() const;
    void setHorAlignment(QVAlignment alignment);
    bool getSuppressIfDuplicated() const {
        return temporary_.suppressIfDuplicated.value_or(suppressIfDuplicated_);
    }
    void setSuppressIfDuplicated(bool on);
    // 0: as many as there are.
    WORD getMaxNumberOfLines() const { return temporary_.maxNumberOfLines.value_or(maxNumberOfLines_); }
    void setMaxNumberOfLines(WORD count);
    // Paragraphs of nothing but empty fields aren't printed.
    bool getSuppressBlankFieldLines() const noexcept { return suppressBlankFieldLines_; }
    void setSuppressBlankFieldLines(bool on) noexcept { suppressBlankFieldLines_ = on; }

    // --- These always change the content.
    LONG getIndent(TextIndent which) const;
    void setIndent(TextIndent which, LONG twips);
    LONG getLineSpacing(LineSpacingType& type) const;
    void setLineSpacing(LONG spacing, LineSpacingType type);
    LONG getCharacterSpacing() const;
    void setCharacterSpacing(LONG twips);

    // --- The content. Whoever changes it directly calls `contentChanged`.
    RDTextContent& content() const noexcept { return *content_; }
    void setContent(CountedPtr<RDTextContent> content);
    void contentChanged() noexcept { layout_.reset(); }
    bool isPlainText() const { return !content_->hasFieldElement(); }

    // --- Embedded fields, in the order of the text.
    WORD countEmbeddedFieldElements() const;
    // None past the end.
    RDFieldElement* getEmbeddedFieldElement(WORD index) const;
    bool insertFieldElement(RDFieldDefinition* field, LogicalFont* font, COLORREF colour, LONG position);
    // Comes before each change of a field's looks. While the section is formatted, they hold for that record.
    void beginElementChange(RDFieldElement& element);
    // False when it isn't here.
    bool removeElement(const RDParagraphElement& element);
    bool getElementPosition(const RDParagraphElement& element, LONG& start, LONG& end) const;

    // --- Size. Lines are broken for the report's printer when somebody asks for them; none without one.
    ErrorNumber getLayout(CountedPtr<const RDTextLayout>& layout) const;
    void setSize(const SIZE& size) override;
    // The size that the text last gave the object; not stored. A side of the object that differs was set by
    // somebody.
    const SIZE& sizeFromWords() const noexcept { return sizeFromWords_; }
    void setSizeFromWords(const SIZE& size) noexcept { sizeFromWords_ = size; }
    // It has CanGrow only because its lines need more than its height; not stored.
    bool growsForLines() const noexcept { return growsForLines_; }
    void setGrowsForLines(bool grows) noexcept { growsForLines_ = grows; }
    bool getNaturalSize(SIZE& size) const override;
    bool getBaseline(LONG& offset) const override;

    // What a host has set for the current record.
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
    // `saveRest` writes and `loadRest` reads what stands in the file between the text and the object's end.
    virtual ErrorNumber saveRest(TslvStream&) const { return errors::none; }
    virtual ErrorNumber loadRest(TslvStream&) { return errors::none; }
    void keepHeightOfPageCounts();
    void announceChange();
    // Gives a text without elements an empty one, in the font of new texts.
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
    LONG reservedValue_ = 0;  // kept for other readers of the report
    SIZE sizeFromWords_{-1, -1};
    bool growsForLines_ = false;
    Temporary temporary_;
    // A host has changed the looks of a field for the current record.
    bool hasShadowedElements_ = false;

    CountedPtr<RDTextContent> makeContent();
};

}  // namespace varnock
