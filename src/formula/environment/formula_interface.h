// Everything that a formula asks of its surroundings, while it is compiled and while it runs.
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

// Serves formulas without a report: every question is answered with "nothing here" or error 14593.
class FLFormulaInterface : public CZObject {
    VARNOCK_RUNTIME_CLASS(FLFormulaInterface)

    FLFormulaInterface();
    ~FLFormulaInterface() override;
    ErrorNumber initialize(bool threadSafe);

    FLFormulaVariableManager& variableManager() const noexcept { return *variableManager_; }
    FLFormulaCompilerFront& compiler() const noexcept { return *compiler_; }
    FLUserFunctionUsage* userFunctions() const noexcept { return userFunctions_.get(); }
    // Made on the first evaluation.
    FLEvaluator& evaluator();

    // Both come from one reading of the clock, so that all formulas of a run see the same day; setting -1 has
    // it read again. The compiler makes constants of them: formulas that use them must be compiled again
    // after a change.
    LONG getToday();
    LONG getNow();
    virtual void setTodayAndNow(LONG day, LONG seconds);

    virtual FLFormulaVariableManager* getMainVariableManager() const { return nullptr; }
    virtual FLUserFunctionUsage* getMainUserFunctionAccess() const { return nullptr; }
    virtual FLFormulaVariableSet* getVariableSet() const { return nullptr; }

    // Compile time: fields, groups and alerts by their names in formula text.
    virtual bool forEachFormulaField(const RDFieldManagerBase::FieldVisitor& visit);
    virtual ErrorNumber findFieldByName(const CString& name, RDFieldDefinition*& field);
    virtual ReportAlert* findAlertByName(const CString& name) const;
    virtual ErrorNumber getSummaryField(const SummarySettings& settings, RDFieldDefinition*& field);
    virtual ErrorNumber getSpecialVarField(QVSpecialVarType type, RDFieldDefinition*& field);
    virtual ErrorNumber getGroupNameField(ReportAreaPair& group, RDFieldDefinition*& field);
    virtual ReportAreaPair* getReportAreaPair() const { return nullptr; }
    // The first group of that field and condition.
    virtual ReportAreaPair* findGroupAreaPair(const RDFieldDefinition& groupField, LONG condition) const;
    virtual bool checkFieldUse(const RDFieldDefinition& field,
                               const RDFormulaFieldDefinitionBase& formula) const;
    // Applies `checkFieldUse` to the alert's other formula: its condition for its message, and the reverse.
    virtual bool checkFieldUseByAlert(const RDFieldDefinition& field,
                                      const RDFormulaFieldDefinitionBase& formula) const;
    // The condition's number for a word such as "monthly"; an empty text is condition 0.
    virtual bool parseGroupCondition(ValueType groupFieldType, const CString& word, LONG& condition) const;
    virtual bool isCaseSensitive() const { return false; }
    virtual bool getGridValueType(ReportObject* object, const CString& name, ValueType& type) const;
    virtual ErrorNumber checkNewFunctionName(const CString& name) const;

    // Run time. The installed cursor answers for the records; without one, fields have no values.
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
