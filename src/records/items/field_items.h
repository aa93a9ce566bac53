// The first-pass analysis's items for fields. An item describes its field as it was when the records were
// read, and where records contain its value.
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

// The fields whose values may differ from those when the records were read, such as edited formulas.
using ChangedFields = std::vector<RDFieldDefinition*>;

// Whether `field` depends on one of the changed fields. False if `field` is null.
bool dependsOnChanges(const RDFieldDefinition* field, const ChangedFields& changed);
// Saves or loads a reference to a field of the report.
void fieldReferenceFields(RecordFields& record, FieldReference& field, const RDReportDefinition& report);

// The base of all field items. In each kind, `fields` saves or loads the item's record, and `archiveFields`
// loads the item from the oldest files.
struct AnalysisFieldItem {
    explicit AnalysisFieldItem(RDFieldDefinition* of = nullptr, FieldClaim claim = FieldClaim::observe);

    // Empty once the field has been deleted.
    FieldReference field;
    WORD layoutIndex = 0;  // the index of the bit that marks nulls
    DWORD valueOffset = 0;
    // Whether the database computes the value of a summary. If so, `layoutIndex` and `valueOffset` tell where
    // records contain the value. False for all other kinds of fields.
    bool comesFromDatabase = false;
    // The field's type and length as last stored for a comparison.
    ValueShape shape;

    bool isInUse() const noexcept;
    // Whether the field's type or length has changed, so that its values don't fit their slot.
    bool hasOtherShape() const;

protected:
    void takeShape();
    void placeFields(RecordFields& record, const RDReportDefinition& report);
    void archivedPlaceFields(ArchiveFields& archive);
};

// A database field or an SQL expression. The item keeps the field definition alive, because the records still
// contain its values.
struct AnalysisDatabaseFieldItem : AnalysisFieldItem {
    explicit AnalysisDatabaseFieldItem(RDFieldDefinition* of = nullptr);

    bool beforeReading = false;
    CString expressionText;

    // Whether the value is read only once, and not with each record.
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
    // Whether the formula changed variables that other formulas can read.
    bool hadSideEffects() const noexcept { return hadSideEffects_; }
    bool hasCode() const noexcept { return code_ != nullptr; }
    // Whether the formula's code has changed. Files don't contain the code, so a loaded item compares the
    // text until `refresh` is called.
    bool isChanged() const;
    // Stores the formula's current text and code for the next comparison.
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

// The computation of a summary or running total.
struct SummaryOperationItem {
    FieldReference summarizedField{FieldClaim::observe};
    FieldReference secondaryField{FieldClaim::observe};
    QVSummaryType operation = QVSummaryType::sum;
    WORD operationParameter = 0;
    DWORD hierarchicalType = 0;
    bool isPercentage = false;
    WORD percentageOfLevel = 0;
    // Not stored in files: loading takes it from the summary.
    DWORD crossTabPercentageKind = 0;

    SummaryComputation computation() const noexcept {
        return {summarizedField.get(), secondaryField.get(), operation, operationParameter};
    }
    // Copies the settings of a summary or running total.
    void take(const RDFieldDefinition& summary);
    bool isChanged(const RDFieldDefinition& summary, const ChangedFields& changed) const;
};

struct AnalysisSummaryFieldItem : AnalysisFieldItem {
    static constexpr std::int16_t noGroup = -1;

    explicit AnalysisSummaryFieldItem(RDSummaryFieldDefinition* of = nullptr);

    // The index of the summary's area pair in the report.
    std::int16_t groupIndex = noGroup;
    ObservedPtr<CZObjectWithDependencies> crossTab;
    SummaryOperationItem computes;

    bool isChanged(const RDSummaryFieldDefinition& summary, const ChangedFields& changed) const;
    // Whether the database returns the same value for both summaries. Percentages are computed from this
    // value later.
    bool hasValuesOf(const AnalysisSummaryFieldItem& other) const;
    void fields(RecordFields& record, const RDReportDefinition& report);
    void archiveFields(ArchiveFields& archive, const RDReportDefinition& report);

private:
    void crossTabFields(RecordFields& record, const RDReportDefinition& report, bool& hasCrossTab, BYTE& id);
};

// Not saved, because running totals are computed whenever records are printed.
struct AnalysisRunningTotalFieldItem : AnalysisFieldItem {
    // A copy of the condition's settings, because the report changes its conditions in place.
    struct Condition {
        QVRunningTotalCondition kind = QVRunningTotalCondition::none;
        // the condition's formula, or the field whose change fulfils it
        FieldReference field{FieldClaim::observe};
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
    // Whether the selection may select other records than at the previous call. Stores its current state for
    // the next call.
    bool compare(RDFormulaFieldDefinitionBase* formula, bool ignoresCase);
    // Stores the current state without a comparison, for a selection that was loaded with the records.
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
