// What a field was like when the records were read, and where its value lies in them.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

#include "fields/definitions/field_reference.h"
#include "fields/definitions/running_total_condition.h"
#include "fields/definitions/summary_operations.h"
#include "foundation/objects/observed_ptr.h"

namespace varnock {

class ArchiveFields;
class FLCode;
class RDFormulaFieldDefinitionBase;
class RDReportDefinition;
class RDRunningTotalFieldDefinition;
class RDSummaryFieldDefinition;
class RecordFields;

// Formulas, custom functions and running totals whose values may differ from what they were.
using ChangedFields = std::vector<RDFieldDefinition*>;

// False without a field.
bool dependsOnChanges(const RDFieldDefinition* field, const ChangedFields& changed);
// A reference to a field of the report, in a record.
void fieldReferenceFields(RecordFields& record, FieldReference& field, const RDReportDefinition& report);

// Each kind moves its whole record by `fields`, and reads its part of the oldest files by `archiveFields`.
struct AnalysisFieldItem {
    explicit AnalysisFieldItem(RDFieldDefinition* of = nullptr, FieldClaim claim = FieldClaim::observe);

    // Empty once the field has been deleted.
    FieldReference field;
    WORD layoutIndex = 0;  // its presence bit
    DWORD valueOffset = 0;
    // For a summary: the database computes it, and the two above say where a record has it.
    bool comesFromDatabase = false;
    // That of the field when it was last seen.
    ValueShape shape;

    bool isInUse() const noexcept;
    // Its values don't fit their slot any more.
    bool hasOtherShape() const;

protected:
    void takeShape();
    void placeFields(RecordFields& record, const RDReportDefinition& report);
    void archivedPlaceFields(ArchiveFields& archive);
};

// A database field or an SQL expression. The field stays with the report for as long as records hold its
// values.
struct AnalysisDatabaseFieldItem : AnalysisFieldItem {
    explicit AnalysisDatabaseFieldItem(RDFieldDefinition* of = nullptr);

    bool beforeReading = false;
    CString expressionText;

    // It is read once, not with each record.
    bool isConstant() const;
    bool isChanged() const;
    void fields(RecordFields& record, const RDReportDefinition& report, FieldKind kind);
    void archiveFields(ArchiveFields& archive);
};

struct AnalysisSpecialVarFieldItem : AnalysisFieldItem {
    using AnalysisFieldItem::AnalysisFieldItem;

    void fields(RecordFields& record, const RDReportDefinition& report);
    void archiveFields(ArchiveFields& archive);
};

// A formula or a custom function.
struct AnalysisFormulaFieldItem : AnalysisFieldItem {
    explicit AnalysisFormulaFieldItem(RDFormulaFieldDefinitionBase* of = nullptr,
                                      EvaluationTime time = EvaluationTime::unknown);

    EvaluationTime evaluationTime;

    RDFormulaFieldDefinitionBase* formula() const noexcept;
    // What it leaves in variables matters to others.
    bool hadSideEffects() const noexcept { return hadSideEffects_; }
    bool hasCode() const noexcept { return code_ != nullptr; }
    // By its code. Files hold no code, so an item that was loaded goes by the text until it is refreshed.
    bool isChanged() const;
    // The formula as it is now counts as seen.
    void refresh();

    void fields(RecordFields& record, const RDReportDefinition& report, FieldKind kind = FieldKind::formula);
    void archiveFields(ArchiveFields& archive);

private:
    void takeText();

    CString text_;
    QVFormulaSyntax syntax_ = QVFormulaSyntax::varnock;
    std::shared_ptr<const FLCode> code_;
    bool hadSideEffects_ = false;
};

// What summaries and running totals compute.
struct SummaryOperationItem {
    FieldReference summarizedField{FieldClaim::observe};
    FieldReference secondaryField{FieldClaim::observe};
    QVSummaryType operation = QVSummaryType::sum;
    WORD operationParameter = 0;
    DWORD hierarchicalType = 0;
    bool isPercentage = false;
    WORD percentageOfLevel = 0;
    // Files don't hold it: loading takes that of the summary itself.
    DWORD crossTabPercentageKind = 0;

    SummaryComputation computation() const noexcept {
        return {summarizedField.get(), secondaryField.get(), operation, operationParameter};
    }
    // Of a summary or running total.
    void take(const RDFieldDefinition& summary);
    bool isChanged(const RDFieldDefinition& summary, const ChangedFields& changed) const;
};

struct AnalysisSummaryFieldItem : AnalysisFieldItem {
    static constexpr std::int16_t noGroup = -1;

    explicit AnalysisSummaryFieldItem(RDSummaryFieldDefinition* of = nullptr);

    // Of its area pair among the report's.
    std::int16_t groupIndex = noGroup;
    ObservedPtr<CZObjectWithDependencies> crossTab;
    SummaryOperationItem computes;

    bool isChanged(const RDSummaryFieldDefinition& summary, const ChangedFields& changed) const;
    // Whether the database computes the same for both. Percentages are made of that here.
    bool hasValuesOf(const AnalysisSummaryFieldItem& other) const;
    void fields(RecordFields& record, const RDReportDefinition& report);
    void archiveFields(ArchiveFields& archive, const RDReportDefinition& report);

private:
    void crossTabFields(RecordFields& record, const RDReportDefinition& report, bool& hasCrossTab, BYTE& id);
};

// Not saved: running totals are computed whenever records are printed.
struct AnalysisRunningTotalFieldItem : AnalysisFieldItem {
    // Conditions are changed in place, so the item has its own account of them.
    struct Condition {
        QVRunningTotalCondition kind = QVRunningTotalCondition::none;
        FieldReference field{FieldClaim::observe};  // or the formula
        WORD groupLevel = 0;

        explicit Condition(const RDRunningTotalCondition* condition);
        bool isEqual(const Condition& other) const;
    };

    explicit AnalysisRunningTotalFieldItem(RDRunningTotalFieldDefinition& of);

    SummaryOperationItem computes;
    Condition evaluateCondition;
    Condition resetCondition;

    bool isChanged(const ChangedFields& changed) const;
};

// A selection formula with all the formulas that it uses.
class AnalysisSelectionItem {
public:
    // Whether it may select other records than when it was last seen; it counts as seen afterwards.
    bool compare(RDFormulaFieldDefinitionBase* formula, bool ignoresCase);
    // For a formula that was loaded with the records.
    void take(RDFormulaFieldDefinitionBase* formula, bool ignoresCase);
    bool empty() const noexcept { return formulas_.empty(); }

private:
    std::vector<AnalysisFormulaFieldItem> formulas_;
    bool ignoresCase_ = false;
};

template <class Items>
auto* findItem(Items& items, const RDFieldDefinition& field) {
    const auto found = std::find_if(items.begin(), items.end(),
                                    [&](const auto& item) { return item.field.get() == &field; });
    return found == items.end() ? nullptr : &*found;
}

}  // namespace varnock
