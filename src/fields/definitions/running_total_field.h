// Running totals: summaries with a name, which grow record by record while the report is printed.
#pragma once

#include "fields/definitions/running_total_condition.h"
#include "fields/definitions/summary_field.h"

namespace varnock {

struct RunningTotalSettings {
    CString name;
    RDFieldDefinition* field = nullptr;
    QVSummaryType operation = QVSummaryType::sum;
    RDFieldDefinition* secondField = nullptr;
    WORD operationParameter = 0;
    CountedPtr<RDRunningTotalCondition> resetCondition;
    CountedPtr<RDRunningTotalCondition> evaluateCondition;
    bool isPercentage = false;
};

class RDRunningTotalFieldDefinition : public RDSummaryFieldDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDRunningTotalFieldDefinition)

    explicit RDRunningTotalFieldDefinition(RDFieldManagerBase* owner = nullptr)
        : RDSummaryFieldDefinitionBase(owner) {}
    RDRunningTotalFieldDefinition(RDFieldManagerBase* owner, const RunningTotalSettings& settings);

    FieldKind getKind() const override { return FieldKind::runningTotal; }

    // These return null or a condition of the kind `none` if the total is never reset, or if it includes
    // every record.
    RDRunningTotalCondition* resetCondition() const noexcept { return resetCondition_.get(); }
    RDRunningTotalCondition* evaluateCondition() const noexcept { return evaluateCondition_.get(); }
    void setResetCondition(CountedPtr<RDRunningTotalCondition> condition) {
        setCondition(resetCondition_, std::move(condition));
    }
    void setEvaluateCondition(CountedPtr<RDRunningTotalCondition> condition) {
        setCondition(evaluateCondition_, std::move(condition));
    }

    // Gets a text such as "#RTotal0: Sum of Orders.Amount", which is empty without a summarized field, and
    // returns the value type.
    ValueType getNameAndValueType(CString& text) const;

    bool dependsOnStringComparison() const override;
    std::vector<RDFieldDefinition*> usedFields() const override;

    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber resolveFieldReferences(const PendingFieldReferences& references) override;
    ErrorNumber writeDescription(TslvStream& stream) const override;
    // Binds the conditions to their groups when the whole report is loaded.
    void finishLoading();

private:
    // Sets the condition and notifies the formulas that use the total. They are checked again, because one of
    // them may be the condition.
    void setCondition(CountedPtr<RDRunningTotalCondition>& member,
                      CountedPtr<RDRunningTotalCondition> condition) {
        member = std::move(condition);
        announceChange(valueType(), valueLength());
    }
    // Returns the fields and formulas of both conditions.
    std::vector<RDFieldDefinition*> conditionFields() const;

    CountedPtr<RDRunningTotalCondition> resetCondition_;
    CountedPtr<RDRunningTotalCondition> evaluateCondition_;
};

}  // namespace varnock
