// One horizontal band of a report with the objects that are printed in it.
#pragma once

#include "model/areas/area_pair.h"
#include "model/objects/report_object.h"

namespace varnock {

class RDDrawingObject;
class RDHorizontalGuideline;
class RDVerticalRulerDefinition;
struct SectionKind;

class RDSection : public RDNamedObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDSection)

    // A host may change a section while it is formatted: what it sets then is seen by the formatter, is never
    // saved, and goes with `resume`.
    enum class State : LONG { design = 1, formatted = 2, formatting = 4 };

    RDSection();
    RDSection(RDArea* area, const SectionCode& code);
    ~RDSection() override;

    const SectionCode& code() const noexcept { return code_; }
    RDArea* area() const noexcept { return area_.get(); }
    // Takes over the area's kind, side and group number.
    void setPlace(RDArea& area, WORD index);
    RDAreaPair* getAreaPair() const;
    RDReportDefinition* getReportDefinition() const;
    OwnerDocument* getDocument() const override;
    RDXmlTag& tag() noexcept { return tag_; }
    bool tagsObjects() const noexcept { return tagOutputSetting_; }

    // --- Objects, in the order in which they are drawn.
    const std::vector<std::unique_ptr<RDReportObject>>& objects() const noexcept { return objects_; }
    void addObject(std::unique_ptr<RDReportObject> object) {
        insertObjectAt(std::move(object), ObjectPosition::none);
    }
    void insertObjectAt(std::unique_ptr<RDReportObject> object, WORD index);
    // None when the object isn't here.
    std::unique_ptr<RDReportObject> removeObject(RDReportObject& object);
    void deleteObject(RDReportObject& object);
    LONG findObject(const RDReportObject& object) const;
    RDReportObject* getObjectAt(const ObjectPosition& position) const;
    bool locateObject(const RDReportObject& object, ObjectPosition& position) const;
    // By their left edge; equal ones in the order in which they came.
    RDReportObject* getObjectByLeft(WORD rank) const;
    // Called by objects whose left edge has moved.
    void repositionObject(RDReportObject& object);
    // Lines and boxes that begin in another section and end here.
    void addEndingDrawingObject(RDDrawingObject& object);
    void removeEndingDrawingObject(RDDrawingObject& object);
    const std::vector<RDDrawingObject*>& endingDrawingObjects() const noexcept {
        return endingDrawingObjects_;
    }
    RDFieldObject* findFieldObject(const RDFieldDefinition& field) const;
    RDReportObject* findTextObjectNamed(const RDFieldDefinition& field) const;
    void collectSummaryFields(std::vector<RDFieldDefinition*>& fields) const;
    void collectFields(FieldCollector& collector) const;

    // --- Size. Changes that move other things go through the report definition.
    LONG getHeight() const noexcept { return temporaryHeight_ ? *temporaryHeight_ : height_; }
    void setHeight(LONG height) noexcept;
    // For objects that need more than somebody has set. `giveHeightBack` takes away what they need no longer.
    void growTo(LONG height) noexcept;
    void giveHeightBack() noexcept;
    LONG getWidth() const;
    LONG getRequiredHeight(bool allGuidelines) const;
    LONG getObjectsRight() const;
    bool isInColumnLayout() const;
    LONG getLevel() const;

    // --- Options.
    const RDSectionOptions& getOptions() const noexcept { return options_.inEffect(); }
    RDSectionOptions& ownOptions() noexcept { return *options_; }
    RDSectionOptions& optionsToChange() { return options_.toChange(state_ == State::formatting); }
    ErrorNumber setOptions(const RDSectionOptions& source);
    // True also when only a formula shows one of them.
    bool isAreaAndSectionVisible() const;
    bool hasVisibilityFormula() const;
    State state() const noexcept { return state_; }
    void beginFormatEvent();
    void endFormatEvent() noexcept { state_ = State::formatted; }
    void resume();

    // --- Guidelines.
    RDVerticalRulerDefinition* verticalRuler() const noexcept { return ruler_.get(); }
    RDHorizontalGuideline* addGuideline(LONG position, bool resize);
    RDHorizontalGuideline* insertGuidelineAt(LONG index);
    RDHorizontalGuideline* getMostUsedGuideline() const;
    void pruneGuidelines(bool deleteRuler);
    void shiftObjectsBelow(LONG y, LONG distance, bool useBaseline, bool attachedOnly,
                           const RDReportObject* movedObject = nullptr, LONG movedBaseline = 0);
    bool shiftGuidelinesBelow(LONG y, LONG distance);
    bool arrangeOnGuidelines(bool fill, bool resize);
    bool fillGuidelinesBelow(LONG y, bool resize);
    void fitHeightToContent(bool keepGuidelines, std::vector<WORD>* removedIndexes,
                            std::vector<LONG>* removedPositions);

    // --- Names. An only section of its area has no letters.
    CString getDescribedName(const CString* suffix = nullptr) const;
    CString getLongName(const CString* suffix = nullptr) const;
    CString getPlainLongName() const;
    CString getShortName() const;
    void registerTagName();
    void forceObjectNames();
    CString getNamePrefix() const override;
    WORD getNameKind() const override { return 0; }
    bool getCoclassId(CLSID& out) const override;

    void setConditionFormula(RDFormulaFieldDefinition* formula, ConditionId id);
    RDFormulaFieldDefinition* getConditionFormula(ConditionId id) const {
        return getOptions().getConditionFormula(id);
    }

    // --- Its kind and place.
    // A new section of the same area, not yet in it.
    std::unique_ptr<RDSection> createSibling(WORD index) const;
    bool isReportOrGroupSection() const noexcept {
        return code_.kind == AreaPairKind::report || code_.kind == AreaPairKind::group;
    }
    bool isFreeDetailSection() const;
    bool isAtLevel(LONG scope, LONG level) const;

    // Any kind of section, as `save` wrote it.
    static ErrorNumber readSection(TslvStream& stream, RDArea& area, std::unique_ptr<RDSection>& section);
    ErrorNumber save(TslvStream& stream) const override;
    // For the formatted pages of a report.
    ErrorNumber writeNameRecord(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    void clearTemporaries();
    ErrorNumber load(TslvStream& stream, const SectionKind& kind);
    void fields(RecordFields& record, bool& hasRuler, WORD& objectCount);
    CString describe(LONG SectionKind::*message, const CString* suffix,
                     std::optional<RDGroupAreaPair::GroupDescription> form) const;
    // How far down the section must reach to hold the object.
    LONG bottomOf(const RDReportObject& object) const;
    LONG contentBottom() const;
    RDVerticalRulerDefinition& makeRuler();
    // For the next line of text below `y`; none when the ruler is full.
    RDHorizontalGuideline* addGuidelineBelow(LONG y, const RDHorizontalGuideline* previous);
    // Adds a guideline for each line of text that fits between the two.
    void fillGap(const RDHorizontalGuideline& above, const RDHorizontalGuideline& below);
    // One guideline for each row of texts that stand side by side; answers the lowest.
    const RDHorizontalGuideline* putTextsOnGuidelines(bool fill);
    void resizeAllGuidelines();
    void moveDown(RDReportObject& object, LONG distance);
    void placeByLeft(RDReportObject& object) const;

    SectionCode code_;
    // A deleted section may be kept for longer than its report.
    ObservedPtr<RDArea> area_;
    std::unique_ptr<RDVerticalRulerDefinition> ruler_;
    std::vector<std::unique_ptr<RDReportObject>> objects_;
    mutable std::vector<RDReportObject*> objectsByLeft_;
    std::vector<RDDrawingObject*> endingDrawingObjects_;
    LONG height_ = 0;
    // Without what its objects need; none where that is the whole height.
    std::optional<LONG> ownHeight_;
    ShadowedFormat<RDSectionOptions> options_;
    State state_ = State::design;
    std::optional<LONG> temporaryHeight_;
    RDXmlTag tag_;
    bool tagOutputSetting_ = false;
};

// The seven kinds differ by their names in files alone; everything else follows from their `SectionCode`.
template <AreaPairKind areaKind, bool isHeader>
class RDSectionKind : public RDSection {
    VARNOCK_RUNTIME_CLASS(RDSectionKind)

    RDSectionKind() : RDSectionKind(nullptr, 0) {}
    RDSectionKind(RDArea* area, WORD index, WORD groupNumber = 0)
        : RDSection(area, {{{areaKind, groupNumber}, isHeader}, index}) {}
};
using RDReportHeaderSection = RDSectionKind<AreaPairKind::report, true>;
using RDReportFooterSection = RDSectionKind<AreaPairKind::report, false>;
using RDPageHeaderSection = RDSectionKind<AreaPairKind::page, true>;
using RDPageFooterSection = RDSectionKind<AreaPairKind::page, false>;
using RDDetailSection = RDSectionKind<AreaPairKind::details, true>;
using RDGroupHeaderSection = RDSectionKind<AreaPairKind::group, true>;
using RDGroupFooterSection = RDSectionKind<AreaPairKind::group, false>;

template <>
const CRuntimeClass RDReportHeaderSection::runtimeClass;
template <>
const CRuntimeClass RDReportFooterSection::runtimeClass;
template <>
const CRuntimeClass RDPageHeaderSection::runtimeClass;
template <>
const CRuntimeClass RDPageFooterSection::runtimeClass;
template <>
const CRuntimeClass RDDetailSection::runtimeClass;
template <>
const CRuntimeClass RDGroupHeaderSection::runtimeClass;
template <>
const CRuntimeClass RDGroupFooterSection::runtimeClass;

}  // namespace varnock
