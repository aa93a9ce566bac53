// The environment of formulas: everything that they need from their report, while they are compiled and while
// they run.
#pragma once

#include <memory>

#include "fields/manager/field_manager_base.h"
#include "fields/report/report_object.h"
#include "formula/environment/record_source.h"

namespace varnock {

class DSFieldDataValue;
class FLEvaluator;
class FLFormulaCompilerFront;
class FLFormulaVariable;
class FLFormulaVariableManager;
class FLFormulaVariableSet;
class FLUserFunctionUsage;
class RDFormulaFieldDefinitionBase;
class RDGroupOptions;

// The environment of formulas without a report: every function finds nothing or fails with error 14593.
class FLFormulaInterface : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLFormulaInterface)

    FLFormulaInterface();
    ~FLFormulaInterface() override;
    ErrorNumber initialize(bool threadSafe);

    FLFormulaVariableManager& variableManager() const noexcept { return *variableManager_; }
    FLFormulaCompilerFront& compiler() const noexcept { return *compiler_; }
    FLUserFunctionUsage* userFunctions() const noexcept { return userFunctions_.get(); }
    // Returns the evaluator, which is created on first use.
    FLEvaluator& evaluator();

    // Return the current day and time. The clock is read only once, so that all formulas of a run use the
    // same values, and again after `setTodayAndNow(-1, -1)`. Compiled formulas contain these values as
    // constants, so they must be compiled again after a change.
    LONG getToday();
    LONG getNow();
    virtual void setTodayAndNow(LONG day, LONG seconds);

    virtual FLFormulaVariableManager* getMainVariableManager() const { return nullptr; }
    virtual FLUserFunctionUsage* getMainUserFunctionAccess() const { return nullptr; }
    virtual FLFormulaVariableSet* getVariableSet() const { return nullptr; }

    // Used by the compiler: find fields, groups and alerts by their names in formula text.
    virtual bool forEachFormulaField(const RDFieldManagerBase::FieldVisitor& visit);
    virtual ErrorNumber findFieldByName(const CString& name, RDFieldDefinition*& field);
    virtual ReportAlert* findAlertByName(const CString& name) const;
    virtual ErrorNumber getSummaryField(const SummarySettings& settings, RDFieldDefinition*& field);
    virtual ErrorNumber getSpecialVarField(QVSpecialVarType type, RDFieldDefinition*& field);
    virtual ErrorNumber getGroupNameField(ReportAreaPair& group, RDFieldDefinition*& field);
    virtual ReportAreaPair* getReportAreaPair() const { return nullptr; }
    // Returns the first group on this field with this condition, or null.
    virtual ReportAreaPair* findGroupAreaPair(const RDFieldDefinition& groupField, LONG condition) const;
    virtual bool checkFieldUse(const RDFieldDefinition& field,
                               const RDFormulaFieldDefinitionBase& formula) const;
    // Calls `checkFieldUse` for the other formula of the same alert: for its condition if `formula` is its
    // message, and vice versa.
    virtual bool checkFieldUseByAlert(const RDFieldDefinition& field,
                                      const RDFormulaFieldDefinitionBase& formula) const;
    // Sets `condition` to the number of a word such as "monthly", or to 0 for an empty text. False for an
    // unknown word.
    virtual bool parseGroupCondition(ValueType groupFieldType, const CString& word, LONG& condition) const;
    virtual bool isCaseSensitive() const { return false; }
    virtual bool getGridValueType(ReportObject* object, const CString& name, ValueType& type) const;
    virtual ErrorNumber checkNewFunctionName(const CString& name) const;

    // Used at run time: sets the cursor that reads the records. Without a cursor, fields have no values.
    virtual void setRecordSource(DSRecordCursor* records);
    DSRecordCursor* recordSource() const noexcept { return records_.get(); }
    virtual DSFieldDataValue* getObjectValueSource(ReportObject* object, const CString& key) const;
    virtual bool hasBusinessCalendar() const { return false; }
    virtual ErrorNumber getNextBusinessDays(LONG day, LONG count, std::vector<LONG>& days) const;
    virtual ErrorNumber isBusinessDay(LONG day, bool& answer) const;

    ErrorNumber saveVariables(TslvStream& stream) const;
    ErrorNumber loadVariables(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    void readClock();

    std::unique_ptr<FLFormulaVariableManager> variableManager_;
    std::unique_ptr<FLFormulaCompilerFront> compiler_;
    std::unique_ptr<FLEvaluator> evaluator_;
    std::unique_ptr<FLUserFunctionUsage> userFunctions_;
    CountedPtr<DSRecordCursor> records_;
    LONG today_ = -1;
    LONG now_ = -1;
};

}  // namespace varnock
