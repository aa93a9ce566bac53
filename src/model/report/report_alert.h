// An alert: a condition that is checked while the report reads its records, and a message for when it is
// true.
#pragma once

#include "fields/definitions/formula_field.h"
#include "fields/report/report_alert.h"

namespace varnock {

class AlertList;
class FieldCollector;

class RDReportAlert : public ReportAlert {
    VARNOCK_RUNTIME_CLASS(RDReportAlert)

    // The size of the longest message in bytes, including the closing zero.
    static constexpr DWORD getAlertMessageMaxSize() { return 0x1FFFE; }

    explicit RDReportAlert(AlertList* list = nullptr) : list_(list) {}

    // Counts references, because a list of triggered alerts may keep an alert that the report has deleted.
    void addRef() override { ++count_; }
    void release() override {
        if (--count_ == 0) delete this;
    }
    // Null for an alert that was removed from its report.
    void setList(AlertList* list) noexcept { list_ = list; }
    OwnerDocument* getDocument() const override;

    CString alertName() const override { return name_; }
    bool isEnabled() const override { return isEnabled_; }
    RDFormulaFieldDefinition* conditionFormula() const override {
        return static_cast<RDFormulaFieldDefinition*>(condition_.get());
    }
    RDFormulaFieldDefinition* messageFormula() const override {
        return static_cast<RDFormulaFieldDefinition*>(message_.get());
    }
    CString defaultMessage() const override { return defaultMessage_; }

    void setConditionFormula(RDFormulaFieldDefinition* formula) { condition_.set(formula); }
    void setMessageFormula(RDFormulaFieldDefinition* formula) { message_.set(formula); }
    // Renames the alert and notifies the formulas that use it.
    void setName(const CString& name);
    void setDefaultMessage(const CString& text) { defaultMessage_ = text; }
    void setEnabled(bool enabled) noexcept { isEnabled_ = enabled; }
    // Returns the message from the last time that the alert was triggered.
    const CString& alertMessage() const noexcept { return alertMessage_; }
    void setAlertMessage(const CString& text) { alertMessage_ = text; }
    void clearAlertMessage() { alertMessage_.clear(); }

    // Returns the group level at which the alert is checked: 0 for the whole report, then the groups from 1,
    // and the number of groups plus 1 for every record.
    WORD level() const;
    bool isDetailLevel() const;
    bool isGroupLevel() const { return !isDetailLevel(); }

    void collectFields(FieldCollector& collector) const;
    void update(CZObject* sender, DWORD hint1, WordParam hint2) override;
    void fields(RecordFields& record);
    ErrorNumber save(TslvStream& stream) const override;
    static ErrorNumber createFromStream(TslvStream& stream, CountedPtr<RDReportAlert>& alert,
                                        AlertList& list);

private:
    ~RDReportAlert() override = default;
    void formulaIndex(RecordFields& record, FieldReference& formula, bool present);

    AlertList* list_;
    FieldReference condition_{FieldClaim::use, this};
    FieldReference message_{FieldClaim::use, this};
    CString name_;
    CString alertMessage_;
    CString defaultMessage_;
    bool isEnabled_ = false;
    DWORD count_ = 0;
};

}  // namespace varnock
