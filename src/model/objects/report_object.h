// Anything that is placed in a section: fields, texts, lines, boxes, pictures, subreports, charts, grids.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "fields/definitions/field_definition.h"
#include "fields/formats/object_format.h"
#include "foundation/errors/error_chain.h"
#include "model/areas/place_codes.h"
#include "model/borders/border.h"
#include "model/objects/container_ref.h"
#include "model/objects/lengths.h"
#include "model/objects/shadowed_format.h"
#include "model/report/named_object.h"
#include "model/report/xml_tag.h"

namespace varnock {

class FieldCollector;
class IOutsideReportObject;
class RDConnection;
class RDFieldFormat;
class RDFontColour;
class RDFormulaFieldDefinition;
class RDGuideline;
class RDObjectLinkFormulas;
class RDReportDefinition;
class RDSection;

// The numbers are stored in report files: the tag of the object's first record.
enum class ReportObjectRecord : WORD {
    none = 0,
    field = 159,
    subreport = 163,
    text = 165,
    line = 170,
    box = 172,
    ole = 175,
    blobField = 177,
    chart = 180,
    map = 182,
    crossTab = 185,
    olapGrid = 187,
    // Later forms of `olapGrid`.
    olapGrid2 = 351,
    olapGrid3 = 353
};

// Everything that tells one kind of object from another in names and records.
struct ReportObjectKind {
    ReportObjectRecord record;
    WORD nameKind;
    LONG kindCode;
    WORD pageRecordTag;
    const char16_t* namePrefix;
    LONG kindWord;  // the message that names the kind
    const char16_t* outputName;
    const CLSID* hostClass = nullptr;  // none for kinds that hosts know as plain objects
};

class RDReportObject : public RDNamedObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDReportObject)

    // For reading.
    RDReportObject();
    // With formats of its own, copied from others where they are given.
    explicit RDReportObject(RDSection* section, const RDReportObjectFormat* format = nullptr,
                            const RDAdornmentType* border = nullptr);
    ~RDReportObject() override;

    virtual const ReportObjectKind& kind() const;
    RDSection* getSection() const { return container_ ? container_->getSection() : nullptr; }
    virtual void setContainerOwner(RDSection* section);
    const RDContainerRef* containerRef() const noexcept { return container_.get(); }
    // For the elements of grids.
    void setContainerRef(std::unique_ptr<RDContainerRef> container) { container_ = std::move(container); }
    RDReportDefinition* getReportDefinition() const;
    OwnerDocument* getDocument() const override;

    // --- Place and size in twips. What a host set while the section is formatted shadows the stored values.
    POINT getPosition() const;
    void setPosition(const POINT& position);
    void setLeft(LONG x);
    void setTop(LONG y);
    SIZE getSize() const;
    virtual void setSize(const SIZE& size);
    LONG getWidth() const { return getSize().cx; }
    LONG getHeight() const { return getSize().cy; }
    void setWidth(LONG width) { setSize({width, sizeToChange().cy}); }
    void setHeight(LONG height) { setSize({sizeToChange().cx, height}); }
    RECT getRect() const;
    virtual void setRect(const RECT& rect);
    // The room between each edge and the content.
    const RECT& insets() const noexcept { return insets_; }
    // With border and shadow.
    RECT getBorderRect() const;
    // The distance from the top; false for objects without text.
    virtual bool getBaseline(LONG& offset) const;
    virtual bool getNaturalSize(SIZE& size) const;
    virtual void applyMinimumSize(LONG&, LONG&) const {}

    // --- Formats, as in effect.
    const RDReportObjectFormat& getObjectFormat() const;
    const RDAdornmentType& getBorderFormat() const;
    virtual ErrorNumber setObjectFormat(const RDReportObjectFormat& source);
    virtual ErrorNumber setBorderFormat(const RDAdornmentType& source);
    // The object then moves so far that the border has room in the section.
    ErrorNumber applyBorder(const RDAdornmentType& source);
    void makeRoomForBorder();
    // Where it stands then if it is put into `rect`.
    RECT withRoomForBorder(const RECT& rect) const;
    // In the section's format event, `formatToChange` and `borderToChange` give those of the current record,
    // else the stored ones.
    bool isInFormatEvent() const;
    RDReportObjectFormat& formatToChange() { return format_.toChange(isInFormatEvent()); }
    RDAdornmentType& borderToChange() { return border_.toChange(isInFormatEvent()); }
    virtual RDFontColour* getFontColour() const { return nullptr; }
    virtual RDFieldFormat* getFieldFormat() const { return nullptr; }
    virtual RDFieldDefinition* getFieldDefinition() const { return nullptr; }
    virtual void setConditionFormula(RDFormulaFieldDefinition* formula, LONG conditionId);
    // A new formula decides the option from now on.
    ErrorNumber setCondition(ConditionId option, const CString& text, QVFormulaSyntax syntax);
    virtual RDFormulaFieldDefinition* getConditionFormula(LONG conditionId) const;
    bool hasHyperlink() const;
    // On one page; a grid may demand it of its elements.
    virtual bool keepsTogether() const { return format_->keepTogether; }
    virtual bool canChangeHeight() const;
    bool hasActiveConditionFormulas() const;
    bool isFormatDependent() const { return canChangeHeight() || hasActiveConditionFormulas(); }

    // --- Questions about the kind.
    virtual bool isFieldObject() const { return false; }
    virtual bool isTextObject() const { return false; }
    virtual bool isFieldHeadingObject() const { return false; }
    virtual bool isDrawingObject() const { return false; }
    virtual bool isBlobFieldObject() const { return false; }
    virtual bool isOleObject() const { return false; }
    virtual bool isSubreportObject() const { return false; }
    virtual bool isGridObject() const { return false; }
    virtual bool isAnalysisObject() const { return false; }
    // An element of a cross-tab or OLAP grid, which places it.
    virtual bool isInGrid() const { return container_ && container_->isGridObjectRef(); }
    // None for objects that stand by themselves.
    virtual RDReportObject* getOwningGrid() const;
    bool isLineObject() const { return kind().record == ReportObjectRecord::line; }
    bool isBoxObject() const { return kind().record == ReportObjectRecord::box; }
    virtual bool mayGrowWithContent() const { return false; }
    virtual bool isCompoundObject() const { return false; }
    virtual bool hasInterpretedText() const { return false; }
    virtual bool isDataDependent() const { return false; }
    virtual bool isPageDependent() const;
    bool isInRestrictedSection() const;
    // Whether it uses a formula that is evaluated while printing.
    bool usesFields() const;
    virtual void collectFields(FieldCollector& collector) const;

    // --- Elements of compound objects.
    virtual bool containsObject(const RDReportObject&) const { return false; }
    virtual bool locateObject(const RDReportObject&, ObjectPosition&) const { return false; }
    virtual RDReportObject* getObjectAt(const ObjectPosition&) const { return nullptr; }

    // --- Moments of the report's life.
    virtual void adaptToPrinter() {}
    // Makes the object what its file would give back of it. A second call changes nothing; it changes only
    // the object itself, and tells nobody.
    virtual ErrorNumber settle() { return errors::none; }
    // Once the whole report has been read: finds what the file names by a number, and makes what it doesn't
    // hold. Rules for every object are up to `settle`, which follows.
    virtual ErrorNumber finishReading() { return errors::none; }
    // As `finishReading`, for a report from an archive.
    virtual ErrorNumber finishReadingArchive() { return errors::none; }
    virtual void recompileLinkFormulas();
    // Frees what the object keeps in the report file, before it is deleted.
    virtual void releaseResources() {}
    virtual void releaseTemporaryState();
    virtual bool hasTemporaryState() const noexcept;

    // --- Guidelines. A connection belongs to its guideline.
    const std::vector<RDConnection*>& connections() const noexcept { return connections_; }
    void addConnection(RDConnection& connection) { connections_.push_back(&connection); }
    void removeConnection(RDConnection& connection);
    bool connectToGuidelineIfAligned(RDGuideline& guideline);
    bool disconnectFrom(RDGuideline& guideline);
    RDGuideline* getBaselineGuideline() const;
    void disconnectGuidelines(bool horizontal);

    // --- Names in formatted output, and link formulas.
    RDXmlTag& tag() noexcept { return tag_; }
    const RDXmlTag& tag() const noexcept { return tag_; }
    void assignDefaultTagName();
    // From the shown field or the kind; no other object has the same.
    CString makeDescriptiveName() const;
    // Whether field objects are named "Field" instead of after their fields. Settled at the first call.
    static bool useBase80Naming();
    virtual CString getFormattedKindName() const { return kind().outputName; }
    virtual CString getToolTipText() const;
    RDObjectLinkFormulas* linkFormulas() const noexcept { return linkFormulas_.get(); }
    void setLinkFormulas(std::unique_ptr<RDObjectLinkFormulas> formulas);
    CString getNamePrefix() const override { return kind().namePrefix; }
    WORD getNameKind() const override { return kind().nameKind; }
    bool getCoclassId(CLSID& out) const override;

    // --- Records. Each kind writes its own record with the common one inside, then the formats.
    static ErrorNumber readObject(TslvStream& stream, RDSection& section,
                                  std::unique_ptr<RDReportObject>& object);
    ErrorNumber save(TslvStream& stream) const override;
    // What `save` wrote, from the beginning of its first record.
    virtual ErrorNumber loadBody(TslvStream& stream, RDSection& section) = 0;
    ErrorNumber loadArchive(CArchive& archive) override;

    // The object's record in formatted pages: the common part, around which the kinds write the rest.
    virtual ErrorNumber writeGeometry(TslvStream& stream) const;

    // --- Exchange with the object of an outside component: size, border and format, and what the kinds add.
    virtual HRESULT exportToExchange(IOutsideReportObject* target);
    // `direct`: formats are set at once, without the report's bookkeeping.
    virtual HRESULT importFromExchange(IOutsideReportObject* source, bool direct);
    // The class of the outside object; E_FAIL for kinds that have none.
    virtual HRESULT getExchangeClassId(CLSID& out) const;
    // The whole object as a text of the outside component.
    ErrorNumber writeExchangeDescription(CString& text);
    // Takes over what the report has under the object's exchange key, if anything.
    ErrorNumber applyExchangeDescription(bool direct);
    // Under which an exchange description of the object is looked up.
    CString exchangeKey;
    LONG exchangeValueA = 0;
    LONG exchangeValueB = 0;
    CString exchangeText;

protected:
    // The stored formats, whatever is in effect.
    RDReportObjectFormat& ownFormat() noexcept { return *format_; }
    RDAdornmentType& ownBorder() noexcept { return *border_; }
    // Writes or reads the whole common record 158, inside the kind's own.
    void commonFields(RecordFields& record);
    ErrorNumber saveFormats(TslvStream& stream) const;
    ErrorNumber loadFormats(TslvStream& stream, RDSection& section);
    // For writeGeometry: the kind's record, with these texts behind the common part.
    ErrorNumber writePageRecord(TslvStream& stream, std::initializer_list<TextView> texts) const;
    // Also while the section is formatted.
    void setStoredSize(const SIZE& size) noexcept { size_ = size; }
    // Takes over the source's values; its formulas decide for this object.
    template <class Format>
    ErrorNumber changeFormat(ShadowedFormat<Format>& format, const Format& source) {
        return guarded([&] {
            Format& changed = format.toChange(isInFormatEvent());
            changed = source;
            // A formula that doesn't compile keeps its text and decides nothing.
            changed.bindConditions(this, getFieldDefinition()).ignore();
        });
    }

private:
    // What setters of one coordinate start from: the stored values outside format events.
    POINT positionToChange() const;
    SIZE sizeToChange() const { return isInFormatEvent() ? getSize() : size_; }
    static void convertHyperlinkType(RDReportObject& object);
    bool isCurrencyField() const;
    RDFormatOptionsBase* findConditionRecord(ConditionId id) const;
    HRESULT importFormats(IOutsideReportObject& source, bool direct);
    HRESULT applyExchangeText(const CString& text, bool direct);

    std::unique_ptr<RDContainerRef> container_;
    std::vector<RDConnection*> connections_;
    SIZE size_{};
    RECT insets_{};
    ShadowedFormat<RDReportObjectFormat> format_;
    ShadowedFormat<RDAdornmentType> border_;
    std::optional<POINT> temporaryPosition_;
    std::optional<SIZE> temporarySize_;
    RDXmlTag tag_;
    std::unique_ptr<RDObjectLinkFormulas> linkFormulas_;
};

}  // namespace varnock
