// Fields whose values sum up those of another field.
#pragma once

#include <optional>

#include "fields/definitions/field_definition.h"
#include "fields/definitions/summary_operations.h"
#include "fields/manager/field_manager_base.h"

namespace varnock {

class RecordFields;

// What summaries share with running totals.
class RDSummaryFieldDefinitionBase : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDSummaryFieldDefinitionBase)

    explicit RDSummaryFieldDefinitionBase(RDFieldManagerBase* owner = nullptr) : RDFieldDefinition(owner) {}
    RDSummaryFieldDefinitionBase(RDFieldManagerBase* owner, const SummarySettings& settings);

    RDFieldDefinition* getSummarizedField() const override { return summarizedField_.get(); }
    // For correlation, covariance and weighted averages.
    RDFieldDefinition* getSecondaryField() const noexcept { return secondaryField_.get(); }
    QVSummaryType operation() const noexcept { return operation_; }
    WORD operationParameter() const noexcept { return operationParameter_; }
    SummaryComputation computation() const noexcept {
        return {summarizedField_.get(), secondaryField_.get(), operation_, operationParameter_};
    }

    bool isPercentage() const noexcept { return isPercentage_; }
    // The group level whose total is 100%; 0 is the report.
    virtual WORD percentageOfLevel() const { return percentageOfLevel_; }
    // In a cross-tab, 1 for percentages of an outer row and 2 for those of an outer column; 0 for other
    // summaries.
    DWORD crossTabPercentageKind() const noexcept { return crossTabPercentageKind_; }
    bool isAnyPercentage() const noexcept { return isPercentage_ || crossTabPercentageKind_ != 0; }
    DWORD hierarchicalSummaryType() const noexcept { return hierarchicalType_; }
    // The settings that would make an equal summary.
    virtual SummarySettings settings() const;
    // Takes all but the place. An operation that doesn't suit the field becomes a count. The dependants
    // always hear of it, so that a formula that names the old summary looks for another. A summary that loses
    // its last user by this ends.
    void change(const SummarySettings& settings);
    // A count may stand in for another operation until the values suit that again.
    bool isStandIn() const noexcept { return interrupted_.has_value(); }
    void keepOperation() noexcept { interrupted_.reset(); }
    // -1 for the page or no place, 0 for the report, then the groups.
    virtual LONG getGroupLevel() const { return -1; }

    bool isEvaluatedWhilePrinting() const override { return true; }
    bool isTemplateField() const override;
    bool dependsOnStringComparison() const override;
    std::vector<RDFieldDefinition*> usedFields() const override;
    void collectFields(FieldCollector& collector) override;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    ErrorNumber resolveFieldReferences(const PendingFieldReferences& references) override;

protected:
    virtual void take(const SummarySettings& settings);
    // The call as formulas begin it, up to its operands: "NthLargest (5, {Orders.Amount}".
    CString operationCall() const;
    void announceChange(ValueType oldType, DWORD oldLength);
    // The record that summaries and running totals share. The latter keep `isPercentage_` elsewhere.
    void summaryRecord(RecordFields& record, PendingFieldReferences& references, bool withPercentage);

    FieldReference summarizedField_{FieldClaim::use, this};
    QVSummaryType operation_ = QVSummaryType::sum;
    FieldReference secondaryField_{FieldClaim::use, this};
    WORD operationParameter_ = 0;
    WORD percentageOfLevel_ = 0;
    DWORD crossTabPercentageKind_ = 0;
    DWORD hierarchicalType_ = 0;
    bool isPercentage_ = false;

private:
    void computeValueType();
    bool suitOperationTo(ValueType type);

    // Counts stand in for it while the values don't suit it.
    struct Operation {
        QVSummaryType type{};
        WORD parameter = 0;
    };
    std::optional<Operation> interrupted_;
};

// Where in a run record processing asks for a summary.
struct SummaryPosition {
    AreaPairKind kind = AreaPairKind::none;
    LONG groupLevel = 0;
    bool always = false;
};

// Sums up over a group or the report, the cells of a cross-tab, or the groups of a chart or map.
class RDSummaryFieldDefinition : public RDSummaryFieldDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDSummaryFieldDefinition)

    explicit RDSummaryFieldDefinition(RDFieldManagerBase* owner = nullptr)
        : RDSummaryFieldDefinitionBase(owner) {}
    RDSummaryFieldDefinition(RDFieldManagerBase* owner, const SummarySettings& settings);

    FieldKind getKind() const override { return FieldKind::summary; }
    // The summary's place is one of these three; all are none when it has lost it.
    ReportAreaPair* areaPair() const noexcept { return areaPair_; }
    ReportGrid* crossTab() const noexcept { return crossTab_; }
    ReportValueGrid* valueGrid() const noexcept { return valueGrid_; }
    // The group whose total is 100% of a group's percentage; none for the report.
    ReportAreaPair* whole() const noexcept { return whole_; }
    LONG getGroupLevel() const override;
    WORD percentageOfLevel() const override;
    // The group of that number, from 1, has left the cross-tab, chart or map: a percentage of its total is
    // now one of the group around it.
    void groupRemoved(WORD number) noexcept { percentageOfLevel_ -= percentageOfLevel_ >= number; }
    bool isAvailableAt(const SummaryPosition& position) const;

    // The same computation, wherever it is taken; isEqual wants the same place as well.
    bool isSameSummary(const RDSummaryFieldDefinition& other) const;
    bool isEqual(const CZObject& other) const override;

    bool endsWithLastClaim() const override { return true; }
    // For a summary that a host has defined: it stays without users, as long as its place does.
    void keep();
    SummarySettings settings() const override;

    CString computeName() const override;
    CString getBraceName() const override;
    CString getPlainDisplayName() const;
    // Sum ({Orders.Amount}, {Orders.Region}): empty outside the report's groups.
    CString getFormulaForm() const override;
    CString getHeadingName(bool plain) const override;
    CString getQualifiedName() const override;
    // The two summaries whose quotient a percentage in a cross-tab, chart or map is.
    CString getPercentageNumeratorText() const;
    CString getPercentageDenominatorText() const;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeDescription(TslvStream& stream) const override;
    // Finds the place that the record named, when the whole report is there.
    ErrorNumber resolveLocation();
    // Charts and maps store their summaries themselves, since the report's list names these without a place.
    // Takes `grid` as the place if `stored`, from the grid's record, is this summary; false if not.
    bool takeStoredPlace(ReportValueGrid& grid, const RDSummaryFieldDefinition& stored);

protected:
    void take(const SummarySettings& settings) override;

private:
    enum class Location : LONG { crossTab = 0, areaPair = 1, valueGrid = 2 };
    static constexpr WORD noLocation = 0xFFFF;

    CString displayName(const CString& summarizedName) const;
    // Also registers the summary with `place`, so that it hears when that ends.
    template <class Place>
    void setPlace(Place*& member, Place* place);
    void describePlace(Location& location, WORD& index) const;
    const ReportAreaPair* areaPairOfWhole() const;
    RDFieldDefinition* innermostGroup() const;
    CString percentageOperand(const RDFieldDefinition* group) const;

    ReportAreaPair* areaPair_ = nullptr;
    ReportGrid* crossTab_ = nullptr;
    ReportValueGrid* valueGrid_ = nullptr;
    ReportAreaPair* whole_ = nullptr;
    bool isOfGroupAround_ = false;
    Location storedLocation_ = Location::areaPair;
    WORD storedIndex_ = noLocation;
    bool isKept_ = false;
};

}  // namespace varnock
