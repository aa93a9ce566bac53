// Summaries: fields that compute one value, such as a sum, from many values of another field.
#pragma once

#include <optional>

#include "fields/definitions/field_definition.h"
#include "fields/definitions/summary_operations.h"
#include "fields/manager/field_manager_base.h"

namespace varnock {

class RecordFields;

// The common base class of summaries and running totals.
class RDSummaryFieldDefinitionBase : public RDFieldDefinition {
    VARNOCK_RUNTIME_CLASS(RDSummaryFieldDefinitionBase)

    explicit RDSummaryFieldDefinitionBase(RDFieldManagerBase* owner = nullptr) : RDFieldDefinition(owner) {}
    RDSummaryFieldDefinitionBase(RDFieldManagerBase* owner, const SummarySettings& settings);

    RDFieldDefinition* getSummarizedField() const override { return summarizedField_.get(); }
    // The second operand of correlations, covariances and weighted averages; null for other operations.
    RDFieldDefinition* getSecondaryField() const noexcept { return secondaryField_.get(); }
    QVSummaryType operation() const noexcept { return operation_; }
    WORD operationParameter() const noexcept { return operationParameter_; }
    SummaryComputation computation() const noexcept {
        return {summarizedField_.get(), secondaryField_.get(), operation_, operationParameter_};
    }

    bool isPercentage() const noexcept { return isPercentage_; }
    // The group level whose total is 100%; 0 is the report.
    virtual WORD percentageOfLevel() const { return percentageOfLevel_; }
    // 1 for a percentage of a row's total in a cross-tab, 2 for one of a column's total; 0 for other
    // summaries.
    DWORD crossTabPercentageKind() const noexcept { return crossTabPercentageKind_; }
    bool isAnyPercentage() const noexcept { return isPercentage_ || crossTabPercentageKind_ != 0; }
    DWORD hierarchicalSummaryType() const noexcept { return hierarchicalType_; }
    // Returns the settings that would create an equal summary.
    virtual SummarySettings settings() const;
    // Changes all settings but the group, cross-tab or chart to which the summary belongs. An operation that
    // doesn't suit the field becomes a count. Always notifies the dependants, so that a formula that names
    // the old summary looks for another one. If nothing uses the summary then, it is deleted.
    void change(const SummarySettings& settings);
    // Whether a count temporarily replaces the real operation, such as a sum, because the field has an
    // unsuitable type now. After `keepOperation`, the count stays.
    bool isStandIn() const noexcept { return interrupted_.has_value(); }
    void keepOperation() noexcept { interrupted_.reset(); }
    // Returns the level of the summary's group, from 1, or 0 for the whole report. Returns -1 for all other
    // summaries, such as those of cross-tabs.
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
    // Returns the call in formulas without groups and closing bracket, such as "Sum ({Orders.Amount}".
    CString operationCall() const;
    void announceChange(ValueType oldType, DWORD oldLength);
    // Reads or writes the record that summaries and running totals share. Running totals store
    // `isPercentage_` elsewhere.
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

    // The operation that a count replaces until the field's values suit it again.
    struct Operation {
        QVSummaryType type{};
        WORD parameter = 0;
    };
    std::optional<Operation> interrupted_;
};

// A place in the report where a summary's value may be needed (see `isAvailableAt`).
struct SummaryPosition {
    AreaPairKind kind = AreaPairKind::none;
    LONG groupLevel = 0;
    bool always = false;
};

// A summary of a group or the report, of the cells of a cross-tab, or of the groups of a chart or map.
class RDSummaryFieldDefinition : public RDSummaryFieldDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDSummaryFieldDefinition)

    explicit RDSummaryFieldDefinition(RDFieldManagerBase* owner = nullptr)
        : RDSummaryFieldDefinitionBase(owner) {}
    RDSummaryFieldDefinition(RDFieldManagerBase* owner, const SummarySettings& settings);

    FieldKind getKind() const override { return FieldKind::summary; }
    // The place of the summary is one of these three. All are null if the place was deleted.
    ReportAreaPair* areaPair() const noexcept { return areaPair_; }
    ReportGrid* crossTab() const noexcept { return crossTab_; }
    ReportValueGrid* valueGrid() const noexcept { return valueGrid_; }
    // For the percentage of a group, the group whose total is 100%; null for the report.
    ReportAreaPair* whole() const noexcept { return whole_; }
    LONG getGroupLevel() const override;
    WORD percentageOfLevel() const override;
    // Updates the percentage after group `number`, from 1, was removed from the cross-tab, chart or map. A
    // percentage of this group's total becomes one of the next outer group's.
    void groupRemoved(WORD number) noexcept { percentageOfLevel_ -= percentageOfLevel_ >= number; }
    bool isAvailableAt(const SummaryPosition& position) const;

    // Whether both compute the same, even in different places. `isEqual` also compares the places.
    bool isSameSummary(const RDSummaryFieldDefinition& other) const;
    bool isEqual(const CZObject& other) const override;

    bool endsWithLastClaim() const override { return true; }
    // Keeps a summary that a host has defined, even if unused, until its group, grid or chart is deleted.
    void keep();
    SummarySettings settings() const override;

    CString computeName() const override;
    CString getBraceName() const override;
    CString getPlainDisplayName() const;
    // Returns the call in formulas, such as Sum ({Orders.Amount}, {Orders.Region}); empty outside the
    // report's groups.
    CString getFormulaForm() const override;
    CString getHeadingName(bool plain) const override;
    CString getQualifiedName() const override;
    // Return the dividend and the divisor of a percentage, which are summaries, as formula texts.
    CString getPercentageNumeratorText() const;
    CString getPercentageDenominatorText() const;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeDescription(TslvStream& stream) const override;
    // Finds the place that the record refers to, when the whole report is loaded.
    ErrorNumber resolveLocation();
    // Makes `grid` the place of this loaded summary if the summary equals `stored`, which comes from the
    // grid's record. Otherwise returns false. Needed because the summary's own record doesn't say to which
    // chart or map it belongs.
    bool takeStoredPlace(ReportValueGrid& grid, const RDSummaryFieldDefinition& stored);

protected:
    void take(const SummarySettings& settings) override;

private:
    enum class Location : LONG { crossTab = 0, areaPair = 1, valueGrid = 2 };
    static constexpr WORD noLocation = 0xFFFF;

    CString displayName(const CString& summarizedName) const;
    // Sets `member` to `place`, and registers the summary as a dependant of the place, so that it is notified
    // when the place is deleted.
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
