// One side of an area pair, header or footer, with its sections, which are printed one below the other.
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
    // Gives the area and its sections the pair's kind and group number.
    void setPlace(RDAreaPair& pair, bool isHeader);
    RDReportDefinition* getReportDefinition() const;
    OwnerDocument* getDocument() const override;
    RDSectionOptions& options() noexcept { return *options_; }
    const RDSectionOptions& options() const noexcept { return *options_; }
    RDXmlTag& tag() noexcept { return tag_; }
    // Whether sections and objects without a tag of their own get a default XML tag in formatted output.
    bool tagsSectionsAndObjects() const noexcept { return tagOutputSetting_; }

    // The section at position i has the index i.
    const std::vector<std::unique_ptr<RDSection>>& sections() const noexcept { return sections_; }
    LONG findSection(const RDSection& section) const;
    WORD appendSection(std::unique_ptr<RDSection> section);
    // Inserts the section at its own index. The sections after it are renumbered.
    void insertSection(std::unique_ptr<RDSection> section);
    // Removes the section. If only one is left, moves that section's page control options to the area.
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
    // Returns the least height that the area takes on a page, even if its sections are lower; 0 for no
    // minimum.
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
