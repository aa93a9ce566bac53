// One side of an area pair: the sections that are printed one below the other.
#pragma once

#include <memory>
#include <vector>

#include "model/areas/place_codes.h"
#include "model/areas/section_options.h"
#include "model/report/named_object.h"
#include "model/report/xml_tag.h"

namespace varnock {

class FieldCollector;
class RDAreaPair;
class RDFieldObject;
class RDReportDefinition;
class RDSection;

class RDArea : public RDNamedObjectWithProxy {
    VARNOCK_RUNTIME_CLASS(RDArea)

    RDArea();
    RDArea(const AreaCode& code, RDAreaPair* pair);
    ~RDArea() override;

    const AreaCode& code() const noexcept { return code_; }
    RDAreaPair* areaPair() const noexcept { return pair_; }
    // The area and its sections take over the pair's kind and group number.
    void setPlace(RDAreaPair& pair, bool isHeader);
    RDReportDefinition* getReportDefinition() const;
    OwnerDocument* getDocument() const override;
    RDSectionOptions& options() noexcept { return *options_; }
    const RDSectionOptions& options() const noexcept { return *options_; }
    RDXmlTag& tag() noexcept { return tag_; }
    // Whether the default tags of its sections and objects stand in formatted output.
    bool tagsSectionsAndObjects() const noexcept { return tagOutputSetting_; }

    // The section at position i has the index i.
    const std::vector<std::unique_ptr<RDSection>>& sections() const noexcept { return sections_; }
    LONG findSection(const RDSection& section) const;
    WORD appendSection(std::unique_ptr<RDSection> section);
    // At the section's own index; those behind it move on.
    void insertSection(std::unique_ptr<RDSection> section);
    // When only one section is left, its page control options move into the area's.
    std::unique_ptr<RDSection> removeSection(RDSection& section);

    void collectFields(FieldCollector& collector, bool includeSections) const;
    RDFieldObject* findFieldObject(const RDFieldDefinition& field) const;
    void collectSummaryFields(std::vector<RDFieldDefinition*>& fields) const;
    bool isInColumnLayout() const;

    bool isHiddenOrSuppressed() const;
    bool isNeverHidden() const;
    bool isHiddenWithDrillDown() const;
    LONG getMinHeight() const;
    LONG getMaxHeight() const;
    // What the area takes on the page at least, however little it shows; 0 for no limit.
    LONG leastPrintedHeight() const noexcept { return leastPrintedHeight_; }

    CString getDisplayName() const;
    void registerTagName();
    CString getNamePrefix() const override;
    WORD getNameKind() const override { return 0; }

    void setConditionFormula(RDFormulaFieldDefinition* formula, ConditionId id) {
        options_->setConditionFormula(formula, id);
    }
    RDFormulaFieldDefinition* getConditionFormula(ConditionId id) const {
        return options_->getConditionFormula(id);
    }

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    // Whether any section may be printed at all.
    bool hasVisibleSection() const;
    LONG highestSection() const;
    bool isAsHighAsHighestSection() const noexcept {
        return code_.kind == AreaPairKind::page && !code_.isHeader && options_->settingA;
    }
    void takePageControl(RDSection& section);
    void numberSections(std::size_t first);
    void fields(RecordFields& record, WORD& sectionCount);

    AreaCode code_;
    std::unique_ptr<RDSectionOptions> options_;
    RDAreaPair* pair_ = nullptr;
    std::vector<std::unique_ptr<RDSection>> sections_;
    LONG leastPrintedHeight_ = 0;
    RDXmlTag tag_;
    bool tagOutputSetting_ = false;
};

}  // namespace varnock
