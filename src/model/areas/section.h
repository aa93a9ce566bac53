// A section: one horizontal band of a report, with the objects that are printed in it.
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

    // Sections are `formatted` during a job, when hosts can't change them. In the state `formatting`, a host
    // may change the section for the current pages, but the changes are never saved.
    enum class State : LONG { design = 1, formatted = 2, formatting = 4 };

    RDSection();
    RDSection(RDArea* area, const SectionCode& code);
    ~RDSection() override;

    const SectionCode& code() const noexcept { return code_; }
    RDArea* area() const noexcept { return area_.get(); }
    // Takes the kind, side and group number from the area.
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
    // Returns null if the object isn't in this section.
    std::unique_ptr<RDReportObject> removeObject(RDReportObject& object);
    void deleteObject(RDReportObject& object);
    LONG findObject(const RDReportObject& object) const;
    RDReportObject* getObjectAt(const ObjectPosition& position) const;
    bool locateObject(const RDReportObject& object, ObjectPosition& position) const;
    // Returns the object with this rank by left edge. Objects with the same left edge stay in the order in
    // which they were added.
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

    // --- Size. For changes that must also move other things, use the report definition.
    LONG getHeight() const noexcept { return temporaryHeight_ ? *temporaryHeight_ : height_; }
    void setHeight(LONG height) noexcept;
    // Increases the height so that the objects fit. `giveHeightBack` reduces it again when they need less,
    // but never below the height that was set.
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
    // Whether the area and the section may be visible, if only by a formula.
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

    // --- Names. They contain letters if the area has several sections.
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
    // Creates a section for the same area, but doesn't add it.
    std::unique_ptr<RDSection> createSibling(WORD index) const;
    bool isReportOrGroupSection() const noexcept {
        return code_.kind == AreaPairKind::report || code_.kind == AreaPairKind::group;
    }
    bool isFreeDetailSection() const;
    bool isAtLevel(LONG scope, LONG level) const;

    // Reads a section of any kind, as `save` wrote it.
    static ErrorNumber readSection(TslvStream& stream, RDArea& area, std::unique_ptr<RDSection>& section);
    ErrorNumber save(TslvStream& stream) const override;
    // Writes the section's name for formatted pages.
    ErrorNumber writeNameRecord(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    void clearTemporaries();
    ErrorNumber load(TslvStream& stream, const SectionKind& kind);
    void fields(RecordFields& record, bool& hasRuler, WORD& objectCount);
    CString describe(LONG SectionKind::*message, const CString* suffix,
                     std::optional<RDGroupAreaPair::GroupDescription> form) const;
    // Returns the height that the section needs to contain the object.
    LONG bottomOf(const RDReportObject& object) const;
    LONG contentBottom() const;
    RDVerticalRulerDefinition& makeRuler();
    // Adds a guideline for the next line of text below `y`. Returns null if the ruler is full.
    RDHorizontalGuideline* addGuidelineBelow(LONG y, const RDHorizontalGuideline* previous);
    // Adds a guideline for each line of text that fits between the two.
    void fillGap(const RDHorizontalGuideline& above, const RDHorizontalGuideline& below);
    // Adds a guideline for each row of texts that are side by side. Returns the lowest one.
    const RDHorizontalGuideline* putTextsOnGuidelines(bool fill);
    void resizeAllGuidelines();
    void moveDown(RDReportObject& object, LONG distance);
    void placeByLeft(RDReportObject& object) const;

    SectionCode code_;
    // Observed, because a deleted section may be kept for longer than its report.
    ObservedPtr<RDArea> area_;
    std::unique_ptr<RDVerticalRulerDefinition> ruler_;
    std::vector<std::unique_ptr<RDReportObject>> objects_;
    mutable std::vector<RDReportObject*> objectsByLeft_;
    std::vector<RDDrawingObject*> endingDrawingObjects_;
    LONG height_ = 0;
    // The height that was set, if the section is higher because its objects need more; otherwise empty.
    std::optional<LONG> ownHeight_;
    ShadowedFormat<RDSectionOptions> options_;
    State state_ = State::design;
    std::optional<LONG> temporaryHeight_;
    RDXmlTag tag_;
    bool tagOutputSetting_ = false;
};

// The seven kinds of sections differ only in their names in files; everything else follows from their
// `SectionCode`.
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
