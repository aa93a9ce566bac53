// The base class of everything that is placed in a section: fields, texts, lines, boxes, pictures,
// subreports, charts, grids.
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

// The tag of the object's first record. The numbers are stored in report files.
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

// The names, codes and records of one kind of object.
struct ReportObjectKind {
    ReportObjectRecord record;
    WORD nameKind;
    LONG kindCode;
    WORD pageRecordTag;
    const char16_t* namePrefix;
    LONG kindWord;  // the number of the message that names the kind
    const char16_t* outputName;
    const CLSID* hostClass = nullptr;  // null for kinds that hosts see as plain objects
};

class RDReportObject : public RDNamedObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDReportObject)

    // Creates an empty object for loading.
    RDReportObject();
    // Copies the given formats, or uses default ones.
    explicit RDReportObject(RDSection* section, const RDReportObjectFormat* format = nullptr,
                            const RDAdornmentType* border = nullptr);
    ~RDReportObject() override;

    virtual const ReportObjectKind& kind() const;
    RDSection* getSection() const { return container_ ? container_->getSection() : nullptr; }
    virtual void setContainerOwner(RDSection* section);
    const RDContainerRef* containerRef() const noexcept { return container_.get(); }
    // Used for the elements of grids.
    void setContainerRef(std::unique_ptr<RDContainerRef> container) { container_ = std::move(container); }
    RDReportDefinition* getReportDefinition() const;
    OwnerDocument* getDocument() const override;

    // --- Place and size in twips. While a section is formatted, a host may replace the stored values.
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
    // Returns the space between each edge and the content.
    const RECT& insets() const noexcept { return insets_; }
    // Returns the rectangle with border and shadow.
    RECT getBorderRect() const;
    // Returns the distance of the baseline from the object's top; false for objects without text.
    virtual bool getBaseline(LONG& offset) const;
    virtual bool getNaturalSize(SIZE& size) const;
    virtual void applyMinimumSize(LONG&, LONG&) const {}

    // --- The formats in effect.
    const RDReportObjectFormat& getObjectFormat() const;
    const RDAdornmentType& getBorderFormat() const;
    virtual ErrorNumber setObjectFormat(const RDReportObjectFormat& source);
    virtual ErrorNumber setBorderFormat(const RDAdornmentType& source);
    // Sets the border, and moves the object if its border wouldn't fit into the section otherwise.
    ErrorNumber applyBorder(const RDAdornmentType& source);
    void makeRoomForBorder();
    // Returns `rect`, moved if its border wouldn't fit into the section otherwise.
    RECT withRoomForBorder(const RECT& rect) const;
    // Whether the section's format event is running, in which hosts change objects for the current record
    // only. `formatToChange` and `borderToChange` then return temporary formats.
    bool isInFormatEvent() const;
    RDReportObjectFormat& formatToChange() { return format_.toChange(isInFormatEvent()); }
    RDAdornmentType& borderToChange() { return border_.toChange(isInFormatEvent()); }
    virtual RDFontColour* getFontColour() const { return nullptr; }
    virtual RDFieldFormat* getFieldFormat() const { return nullptr; }
    virtual RDFieldDefinition* getFieldDefinition() const { return nullptr; }
    virtual void setConditionFormula(RDFormulaFieldDefinition* formula, LONG conditionId);
    // Sets a formula that decides the option from now on.
    ErrorNumber setCondition(ConditionId option, const CString& text, QVFormulaSyntax syntax);
    virtual RDFormulaFieldDefinition* getConditionFormula(LONG conditionId) const;
    bool hasHyperlink() const;
    // Whether the object must be printed on one page. If a grid must, so must its elements.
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
    // Whether the object is an element of a cross-tab or OLAP grid, which places it.
    virtual bool isInGrid() const { return container_ && container_->isGridObjectRef(); }
    // Returns null for objects outside grids.
    virtual RDReportObject* getOwningGrid() const;
    bool isLineObject() const { return kind().record == ReportObjectRecord::line; }
    bool isBoxObject() const { return kind().record == ReportObjectRecord::box; }
    virtual bool mayGrowWithContent() const { return false; }
    virtual bool isCompoundObject() const { return false; }
    virtual bool hasInterpretedText() const { return false; }
    virtual bool isDataDependent() const { return false; }
    virtual bool isPageDependent() const;
    bool isInRestrictedSection() const;
    // Whether the object uses a formula field that is evaluated while printing.
    bool usesFields() const;
    virtual void collectFields(FieldCollector& collector) const;

    // --- Elements of compound objects.
    virtual bool containsObject(const RDReportObject&) const { return false; }
    virtual bool locateObject(const RDReportObject&, ObjectPosition&) const { return false; }
    virtual RDReportObject* getObjectAt(const ObjectPosition&) const { return nullptr; }

    // --- Called when the report is loaded, changed, printed or deleted.
    virtual void adaptToPrinter() {}
    // Brings the object into the state that it would have after saving and reopening the report; a line, for
    // example, then runs from left to right. A second call changes nothing. Changes only the object itself
    // and notifies nobody.
    virtual ErrorNumber settle() { return errors::none; }
    // Called once the whole report has been read: finds parts to which the file refers by number, and creates
    // parts that it doesn't contain. Rules that apply to every object belong in `settle`, which is called
    // afterwards.
    virtual ErrorNumber finishReading() { return errors::none; }
    // Like `finishReading`, for the oldest report files, which are archives.
    virtual ErrorNumber finishReadingArchive() { return errors::none; }
    virtual void recompileLinkFormulas();
    // Called before the object is deleted: frees what it stores in the report file.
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
    // Returns a name that is unique in the report, made from the field shown or the kind.
    CString makeDescriptiveName() const;
    // Whether field objects are named "Field" instead of after their fields. Doesn't change after the first
    // call.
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
    // Loads what `save` wrote, from the beginning of the object's first record.
    virtual ErrorNumber loadBody(TslvStream& stream, RDSection& section) = 0;
    ErrorNumber loadArchive(CArchive& archive) override;

    // Writes the object to a formatted page. This version writes only the part common to all kinds.
    virtual ErrorNumber writeGeometry(TslvStream& stream) const;

    // --- Exchange with an outside component's object: size, border and format, and what each kind adds.
    virtual HRESULT exportToExchange(IOutsideReportObject* target);
    // Copies the properties of `source`. With `direct`, doesn't move the object to make room for its border.
    virtual HRESULT importFromExchange(IOutsideReportObject* source, bool direct);
    // Returns the class of the component's counterpart of this object; E_FAIL if there is none.
    virtual HRESULT getExchangeClassId(CLSID& out) const;
    // Describes the whole object in the text format of the outside component.
    ErrorNumber writeExchangeDescription(CString& text);
    // Applies the component's description of this object, if the report stores one under `exchangeKey`.
    ErrorNumber applyExchangeDescription(bool direct);
    // The key under which the report stores the component's description of this object.
    CString exchangeKey;
    LONG exchangeValueA = 0;
    LONG exchangeValueB = 0;
    CString exchangeText;

protected:
    // Return the stored formats, even if a host has replaced them for the current record.
    RDReportObjectFormat& ownFormat() noexcept { return *format_; }
    RDAdornmentType& ownBorder() noexcept { return *border_; }
    // Writes or reads the whole common record 158, inside the record of the object's kind.
    void commonFields(RecordFields& record);
    ErrorNumber saveFormats(TslvStream& stream) const;
    ErrorNumber loadFormats(TslvStream& stream, RDSection& section);
    // Writes the page record of the object's kind: the common part, then `texts` and the object's name.
    ErrorNumber writePageRecord(TslvStream& stream, std::initializer_list<TextView> texts) const;
    // Sets the stored size even in a format event, in which `setSize` sets a temporary size.
    void setStoredSize(const SIZE& size) noexcept { size_ = size; }
    // Replaces `format` by a copy of `source`, whose formulas are bound to this object.
    template <class Format>
    ErrorNumber changeFormat(ShadowedFormat<Format>& format, const Format& source) {
        return guarded([&] {
            Format& changed = format.toChange(isInFormatEvent());
            changed = source;
            // Ignores errors: a formula that doesn't compile keeps its text but decides nothing.
            changed.bindConditions(this, getFieldDefinition()).ignore();
        });
    }

private:
    // Return the stored values, or the temporary ones in a format event, so that a setter of one coordinate
    // keeps the other.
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
