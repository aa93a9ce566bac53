// The values of a chart or map that has its own groups, or a point for each record.
#pragma once

#include <array>

#include "model/analysis/value_grid_definition.h"
#include "model/groups/sort_field.h"

namespace varnock {

struct SummarySettings;

// The groups and summaries that belong only to this chart or map, and are saved with it.
class RDDetailValueGridDefinition final : public RDStandardValueGridDefinition {
    VARNOCK_RUNTIME_CLASS(RDDetailValueGridDefinition)

    static constexpr WORD firstTag = 294;
    static constexpr WORD maxConditions = 3;
    using SortFields = std::vector<std::unique_ptr<RDSortField>>;

    explicit RDDetailValueGridDefinition(RDReportDefinition& report)
        : RDStandardValueGridDefinition(&report) {}
    ~RDDetailValueGridDefinition() override;

    ValueGridKind getKind() const override { return ValueGridKind::detail; }
    // Renumbers the groups, because their numbers are derived from the id.
    void setAnalysisId(WORD id) override;

    // --- Groups.
    bool isForEachRecord() const noexcept { return forEachRecord_; }
    // Sets whether the chart has a point for each record. Always removes all group options.
    void setForEachRecord(bool each);
    // Replaces the group options at index 0 or 1. Ignored for any other index.
    void setGroupOptions(WORD index, const RDGroupOptions& options) override;
    // Ignored if the chart or map already has `maxConditions` groups.
    void addGroupOptions(const RDGroupOptions& options) override;
    void removeGroupOptions(WORD index) override;
    std::vector<RDGroupOptions*> groupOptions();
    // The summaries that sort the groups, for the group options at index 0 and 1.
    std::array<SortFields, 2> groupSortFields;
    // Returns the formula that names the point of each record, or null.
    RDFieldDefinition* getConditionFormula() const noexcept { return conditionFormula_.get(); }
    void setConditionFormula(RDFieldDefinition* formula) { conditionFormula_.set(formula); }

    // --- Values.
    // Creates a summary and adds it. The summary belongs to this definition, whatever group or grid
    // `settings` contains.
    ErrorNumber addSummary(SummarySettings settings);
    void addSummaryField(RDFieldDefinition* field) override;
    void removeSummaryField(WORD index) override;
    // Whether the values of each group are summarized. If not, the group shows the value of its first record.
    bool summarizesValues(WORD index) const noexcept {
        return index >= asTheyAre_.size() || asTheyAre_[index] == 0;
    }
    // Applies to all values, including those added later.
    void setSummarizesValues(bool summarize);
    // Whether the file lacks the setting `summariesAsCategories`, because it is too old.
    bool isOptionMissing() const noexcept { return optionMissing_; }

    bool isSingleSeries() const override;
    bool summarizesPrintTimeField() const;
    bool hasLevelRelativeSummary() const;
    bool isComputableWhileReading() const override;
    bool isComputableForFooter() const override { return isComputableWhileReading(); }
    void collectFields(FieldCollector& collector) const override;
    // Returns the groups' order formulas that have an effect or, if `withSpecialOrder` is false, those that
    // have none.
    std::vector<RDFormulaFieldDefinition*> collectGroupOrderFormulas(bool withSpecialOrder) const;

    // Stores the fields of a chart from the oldest files, from which `finishReading` creates the summaries
    // and the group options.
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
