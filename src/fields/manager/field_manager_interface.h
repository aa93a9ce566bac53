// Lists of fields by kind, and the look-ups that a report's manager and the one of its saved data share.
#pragma once

#include <array>
#include <vector>

#include "fields/manager/field_manager_base.h"

namespace varnock {

class FieldDatabase;
class RDCustomFunctionFieldDefinition;
class RDFormulaFieldDefinition;
class RDPromptingVarFieldDefinition;

class RDFieldManagerInterface : public RDFieldManagerBase {
    VARNOCK_RUNTIME_CLASS(RDFieldManagerInterface)

    using FieldList = std::vector<RDFieldDefinition*>;

    explicit RDFieldManagerInterface(ReportInterface* report = nullptr) : report_(report) {}

    ReportInterface* getReport() const override { return report_; }
    FieldDatabase* getDatabase() const;
    bool isLive() const override { return true; }
    FLFormulaInterface* getFormulaEngine() const override;

    // In the order in which they came; empty for FieldKind::none.
    const FieldList& getFields(FieldKind kind) const noexcept;
    // -1 when it isn't there.
    virtual LONG getDatabaseFieldPosition(const RDFieldDefinition& field) const;

    // --- By place. None beyond the end.
    RDFieldDefinition* getFieldByKindAndIndex(FieldKind kind, WORD index) const override;
    // The place among the saved fields of the kind; selection and search formulas of the report itself have
    // 0x8000 plus their kind.
    WORD getFieldIndex(const RDFieldDefinition& field) const override;
    // `ordinaryOnly` counts the report's own formulas alone, and with them, when asked, those of group names.
    LONG getFormulaFieldCount(bool ordinaryOnly, bool withGroupNames) const;
    RDFormulaFieldDefinition* getFormulaField(WORD index, bool ordinaryOnly, bool withGroupNames) const;
    // `usedOnly` counts parameters in use, and with them, when asked, those of stored procedures.
    LONG getParameterFieldCount(bool usedOnly, bool withStoredProcedures) const;
    RDPromptingVarFieldDefinition* getParameterField(WORD index, bool usedOnly,
                                                     bool withStoredProcedures) const;
    RDPromptingVarFieldDefinition* getParameterFieldByNumber(WORD number) const;

    // --- By name, without the prefix of formula texts. Letter case doesn't matter, except for running
    // totals.
    RDFieldDefinition* findFieldByName(FieldKind kind, const CString& name) const;
    RDFormulaFieldDefinition* findFormulaFieldByName(const CString& name) const;
    RDCustomFunctionFieldDefinition* findCustomFunctionByName(const CString& name) const;
    RDPromptingVarFieldDefinition* findParameterFieldByName(const CString& name) const;
    RDFieldDefinition* findSQLExpressionFieldByName(const CString& name) const;
    RDFieldDefinition* findRunningTotalFieldByName(const CString& name) const;
    RDFieldDefinition* findDatabaseFieldByName(const CString& text) const;
    RDFieldDefinition* findSpecialVarField(QVSpecialVarType type) const;
    RDFieldDefinition* findGroupNameField(GroupKind kind, WORD groupNumber) const;
    RDFieldDefinition* findMatchingSummaryField(const SummarySettings& settings) const;

    void buildFormulaNameIndex() override;
    void clearFormulaNameIndex() override { formulaNameIndex_.clear(); }
    void setNameCaching(bool on) override;
    bool allowsNameCaching() const override { return nameCaching_; }

    // --- From the last to the first. Formulas, custom functions and parameters are all visited, the others
    // only while they are in use.
    bool forEachField(FieldKind kind, const FieldVisitor& visit);
    bool forEachDatabaseField(const FieldVisitor& visit) override {
        return forEachField(FieldKind::database, visit);
    }
    bool forEachFormulaField(const FieldVisitor& visit) override {
        return forEachField(FieldKind::formula, visit);
    }
    bool forEachCustomFunction(const FieldVisitor& visit) {
        return forEachField(FieldKind::customFunction, visit);
    }

protected:
    static constexpr std::size_t kindCount = 12;

    // Columns that nobody needs stay out of the file, and references don't count them.
    static bool isSaved(const RDFieldDefinition& field);
    FieldList& list(FieldKind kind) noexcept { return lists_[static_cast<std::size_t>(kind)]; }
    // Takes the field out of its list and out of the name index; false when it wasn't there.
    bool takeOut(const RDFieldDefinition& field);
    // A formula that came while the name index stands.
    void indexFormula(RDFieldDefinition& field);
    bool hasFormulaNameIndex() const noexcept { return !formulaNameIndex_.empty(); }
    void setReport(ReportInterface* report) noexcept { report_ = report; }

    // Records keep it; nobody knows a meaning.
    WORD savedWord_ = 0;

private:
    ReportInterface* report_;
    std::array<FieldList, kindCount> lists_;
    // Sorted by name; empty unless built.
    std::vector<RDFormulaFieldDefinition*> formulaNameIndex_;
    bool nameCaching_ = false;
};

}  // namespace varnock
