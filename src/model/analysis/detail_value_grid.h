// The values of a chart or map that has groups of its own, or a point for each record.
#pragma once

#include <array>

#include "model/analysis/value_grid_definition.h"
#include "model/groups/sort_field.h"

namespace varnock {

struct SummarySettings;

// Its summaries belong to it alone, and are saved with it.
class RDDetailValueGridDefinition final : public RDStandardValueGridDefinition {
    VARNOCK_RUNTIME_CLASS(RDDetailValueGridDefinition)

    static constexpr WORD firstTag = 294;
    static constexpr WORD mostConditions = 3;
    using SortFields = std::vector<std::unique_ptr<RDSortField>>;

    explicit RDDetailValueGridDefinition(RDReportDefinition& report)
        : RDStandardValueGridDefinition(&report) {}
    ~RDDetailValueGridDefinition() override;

    ValueGridKind getKind() const override { return ValueGridKind::detail; }
    // The numbers of its groups follow from the id.
    void setAnalysisId(WORD id) override;

    // --- Groups.
    bool isForEachRecord() const noexcept { return forEachRecord_; }
    // Removes all conditions, even when `each` is no change.
    void setForEachRecord(bool each);
    // Does nothing for an index beyond the first two.
    void setGroupOptions(WORD index, const RDGroupOptions& options) override;
    // Does nothing once there are as many as a chart can have.
    void addGroupOptions(const RDGroupOptions& options) override;
    void removeGroupOptions(WORD index) override;
    std::vector<RDGroupOptions*> groupOptions();
    // For the first and the second condition: the summaries of this definition by which its groups are
    // sorted.
    std::array<SortFields, 2> groupSortFields;
    // Names the point of each record.
    RDFieldDefinition* getConditionFormula() const noexcept { return conditionFormula_.get(); }
    void setConditionFormula(RDFieldDefinition* formula) { conditionFormula_.set(formula); }

    // --- Values.
    // A summary of this definition, whatever place the settings name.
    ErrorNumber addSummary(SummarySettings settings);
    void addSummaryField(RDFieldDefinition* field) override;
    void removeSummaryField(WORD index) override;
    // Otherwise each group shows the value of its first record.
    bool summarizesValues(WORD index) const noexcept {
        return index >= asTheyAre_.size() || asTheyAre_[index] == 0;
    }
    // For all, and those that are still to come.
    void setSummarizesValues(bool summarize);
    // The record that was read had no word on `summariesAsCategories`.
    bool isOptionMissing() const noexcept { return optionMissing_; }

    bool isSingleSeries() const override;
    bool summarizesPrintTimeField() const;
    bool hasLevelRelativeSummary() const;
    bool isComputableWhileReading() const override;
    bool isComputableForFooter() const override { return isComputableWhileReading(); }
    void collectFields(FieldCollector& collector) const override;
    // Of the conditions that have a special order, or of the others.
    std::vector<RDFormulaFieldDefinition*> collectGroupOrderFormulas(bool withSpecialOrder) const;

    // What a chart of the oldest files names; it becomes summaries and a condition once the report is there.
    void setArchivedFields(const std::vector<RDFieldDefinition*>& values, RDFieldDefinition* conditionField);
    ErrorNumber finishReading() override;

private:
    void fields(RecordFields& record) override;
    ErrorNumber loadSummary(TslvStream& stream);
    void sortListFields(RecordFields& record, SortFields& list);
    void attachCondition(WORD index);
    void takeArchivedCondition(RDFieldDefinition& field);

    bool forEachRecord_ = false;
    bool optionMissing_ = false;
    std::optional<WORD> analysisId_;
    std::vector<DWORD> asTheyAre_;
    FieldReference conditionFormula_;
    std::vector<FieldReference> archivedValues_;
    FieldReference archivedCondition_;
};

}  // namespace varnock
