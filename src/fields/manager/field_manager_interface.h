// Lists of fields by kind, with functions to find fields: the base class of a report's field manager and of
// that for its saved data.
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

    // Returns the fields in the order in which they were added; empty for FieldKind::none.
    const FieldList& getFields(FieldKind kind) const noexcept;
    // Returns the index of the field, or -1.
    virtual LONG getDatabaseFieldPosition(const RDFieldDefinition& field) const;

    // --- Finding fields by index: null past the end
    RDFieldDefinition* getFieldByKindAndIndex(FieldKind kind, WORD index) const override;
    // Returns the index among the saved fields of the kind. The report's own selection and search formulas
    // have 0x8000 plus their kind.
    WORD getFieldIndex(const RDFieldDefinition& field) const override;
    // With `ordinaryOnly`, these count only formulas of the kind `ordinary` and, with `withGroupNames`, those
    // of the kind `groupName`.
    LONG getFormulaFieldCount(bool ordinaryOnly, bool withGroupNames) const;
    RDFormulaFieldDefinition* getFormulaField(WORD index, bool ordinaryOnly, bool withGroupNames) const;
    // With `usedOnly`, these count only parameters in use and, with `withStoredProcedures`, also all
    // parameters of stored procedures.
    LONG getParameterFieldCount(bool usedOnly, bool withStoredProcedures) const;
    RDPromptingVarFieldDefinition* getParameterField(WORD index, bool usedOnly,
                                                     bool withStoredProcedures) const;
    RDPromptingVarFieldDefinition* getParameterFieldByNumber(WORD number) const;

    // --- Finding fields by name
    // Names don't include the prefix that formulas use, such as "@". Case matters only for running totals.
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

    // --- Visiting fields, from the last to the first
    // Visits all formulas, custom functions and parameters, but other fields only if they are in use.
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

    // Whether the field is saved. Unused columns aren't, and the indices in references don't count them.
    static bool isSaved(const RDFieldDefinition& field);
    FieldList& list(FieldKind kind) noexcept { return lists_[static_cast<std::size_t>(kind)]; }
    // Removes the field from its list and from the name index. Returns false if it wasn't in the list.
    bool takeOut(const RDFieldDefinition& field);
    // Adds a formula to the name index.
    void indexFormula(RDFieldDefinition& field);
    bool hasFormulaNameIndex() const noexcept { return !formulaNameIndex_.empty(); }
    void setReport(ReportInterface* report) noexcept { report_ = report; }

    // Has no known meaning, but is saved again with the report.
    WORD savedWord_ = 0;

private:
    ReportInterface* report_;
    std::array<FieldList, kindCount> lists_;
    // Sorted by name; empty unless built.
    std::vector<RDFormulaFieldDefinition*> formulaNameIndex_;
    bool nameCaching_ = false;
};

}  // namespace varnock
