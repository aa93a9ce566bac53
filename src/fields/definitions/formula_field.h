// The formulas of a report: its own, and those that belong to selections, format options, groups and alerts.
#pragma once

#include "fields/definitions/formula_field_base.h"
#include "fields/report/report_object.h"

namespace varnock {

class RDFormulaFieldDefinition : public RDFormulaFieldDefinitionBase {
    VARNOCK_RUNTIME_CLASS(RDFormulaFieldDefinition)

    explicit RDFormulaFieldDefinition(RDFieldManagerBase* owner = nullptr);
    // `kind` decides the result type and, for most kinds, the name. A condition formula is named after the
    // option that it computes.
    RDFormulaFieldDefinition(RDFieldManagerBase* owner, const CString& name, FormulaKind kind,
                             LONG attributeCode = 0, LONG conditionId = 0,
                             RDFieldDefinition* formattedField = nullptr,
                             ReportObject* formattedObject = nullptr);
    ~RDFormulaFieldDefinition() override;

    FieldKind getKind() const override { return FieldKind::formula; }
    bool isTemplateField() const override;

    // Creates a formula with the same owner and text. Returns null if that fails.
    RDFormulaFieldDefinition* cloneFormulaField() const;
    // Sets the other formula of the same alert while this one is compiled: for a condition, the message, and
    // for a message, the condition.
    void setLinkedField(RDFieldDefinition* field) { linkedField_.set(field); }
    RDFieldDefinition* getLinkedField() const noexcept { return linkedField_.get(); }
    const std::vector<CountedPtr<ReportAlert>>& alerts() const noexcept { return alerts_; }
    const FormulaExpertCustomFunctionCall* expertValue() const noexcept { return expertValue_.get(); }

    void setAlerts(std::vector<CountedPtr<ReportAlert>> alerts) override;
    void setExpertValue(std::unique_ptr<FormulaExpertCustomFunctionCall> call) override;
    void discardCompiledCode() override;
    void releaseUse() override;
    void unhold() override;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    void collectFields(FieldCollector& collector) override;

    RecordKind recordKind() const override;
    void fields(RecordFields& record) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeDescription(TslvStream& stream) const override;

private:
    void claimAlerts(std::vector<CountedPtr<ReportAlert>> alerts);

    std::vector<CountedPtr<ReportAlert>> alerts_;
    FieldReference linkedField_;
    std::unique_ptr<FormulaExpertCustomFunctionCall> expertValue_;
};

}  // namespace varnock
