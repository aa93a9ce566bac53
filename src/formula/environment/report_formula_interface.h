// The environment of the formulas of one report.
#pragma once

#include "fields/report/report_object.h"
#include "formula/environment/formula_interface.h"

namespace varnock {

class RDReportFormulaInterface : public FLFormulaInterface {
    VARNOCK_RUNTIME_CLASS(RDReportFormulaInterface)

    // The report outlives this object. `report` may be null only if `loadArchive` follows, which reads the
    // report from an old archive.
    explicit RDReportFormulaInterface(ReportInterface* report = nullptr);
    ~RDReportFormulaInterface() override;
    static ErrorNumber createFromStream(TslvStream& stream, ReportInterface& report,
                                        std::unique_ptr<RDReportFormulaInterface>& result);

    ReportInterface* report() const noexcept { return report_; }

    FLFormulaVariableManager* getMainVariableManager() const override;
    FLUserFunctionUsage* getMainUserFunctionAccess() const override;
    // Returns the variable values of the current cursor, or those of the report if there is no cursor.
    FLFormulaVariableSet* getVariableSet() const override;

    bool forEachFormulaField(const RDFieldManagerBase::FieldVisitor& visit) override;
    ErrorNumber findFieldByName(const CString& name, RDFieldDefinition*& field) override;
    ReportAlert* findAlertByName(const CString& name) const override;
    ErrorNumber getSummaryField(const SummarySettings& settings, RDFieldDefinition*& field) override;
    ErrorNumber getSpecialVarField(QVSpecialVarType type, RDFieldDefinition*& field) override;
    ErrorNumber getGroupNameField(ReportAreaPair& group, RDFieldDefinition*& field) override;
    ReportAreaPair* getReportAreaPair() const override;
    ReportAreaPair* findGroupAreaPair(const RDFieldDefinition& groupField, LONG condition) const override;
    bool checkFieldUse(const RDFieldDefinition& field,
                       const RDFormulaFieldDefinitionBase& formula) const override;
    bool checkFieldUseByAlert(const RDFieldDefinition& field,
                              const RDFormulaFieldDefinitionBase& formula) const override;
    bool parseGroupCondition(ValueType groupFieldType, const CString& word, LONG& condition) const override;
    bool isCaseSensitive() const override;
    bool getGridValueType(ReportObject* object, const CString& name, ValueType& type) const override;
    ErrorNumber checkNewFunctionName(const CString& name) const override;

    DSFieldDataValue* getObjectValueSource(ReportObject* object, const CString& key) const override;
    bool hasBusinessCalendar() const override;
    ErrorNumber getNextBusinessDays(LONG day, LONG count, std::vector<LONG>& days) const override;
    ErrorNumber isBusinessDay(LONG day, bool& answer) const override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;

private:
    // Returns the interface of the main report, or null if this report is the main report.
    FLFormulaInterface* mainInterface() const;

    ReportInterface* report_;
    CountedPtr<FLFormulaVariableSet> variables_;
};

}  // namespace varnock
