// All that one data source needs to know of a run: it is found again by these.
#pragma once

#include <memory>
#include <vector>

#include "formula/variables/variable_set.h"
#include "model/groups/group_path.h"
#include "model/report/report_alert.h"
#include "model/report/report_parameters.h"

namespace varnock {

class DSDrillDownParameters;
class DSPromptingVarValue;
class DSReportParameters;
class DataDocument;
class RDPromptingVarFieldDefinition;
class RDPromptingVarLinkObject;

class DSDataSourceParameters final : public CZObject {
public:
    using ValueSets = std::vector<std::unique_ptr<DSPromptingVarValue>>;
    // Value sets that the user must be asked for; they stay their owners'.
    using PromptList = std::vector<DSPromptingVarValue*>;

    explicit DSDataSourceParameters(DataDocument* document = nullptr);
    DSDataSourceParameters(const DSDataSourceParameters& other);
    DSDataSourceParameters& operator=(const DSDataSourceParameters& other);
    ~DSDataSourceParameters() override;

    // None once the document has ended.
    DataDocument* document() const noexcept;

    // --- One value set for each parameter field in use.
    const ValueSets& values() const noexcept { return values_; }
    DSPromptingVarValue* findValue(WORD parameterNumber) const;
    // In the place of the set of the same parameter, if there is one.
    DSPromptingVarValue& setValue(std::unique_ptr<DSPromptingVarValue> value);
    // Each set takes the first default value of its field.
    ErrorNumber setDefaultValues();
    // `checkLinks`: parameters that a subreport gets from its main report have no set.
    bool isComplete(bool requireValues, bool checkLinks) const;
    // Drops the sets that don't fit the fields any more and adds missing ones.
    ErrorNumber syncWithParameterFields(bool requireValues, bool checkLinks, PromptList* toPrompt = nullptr);
    // Of a parameter that no run needs values for: they count again as soon as one does.
    DSPromptingVarValue& valuesForLater(RDPromptingVarFieldDefinition& field);
    void forgetValuesForLater(const RDPromptingVarFieldDefinition& field);
    // For the set of a data source, whose records go with the values that it has: only what is missing comes
    // from `run`. True when a set without values got some.
    bool followParameterFields(const DSReportParameters* run);
    // Of a subreport: the main report's parameter values that links hand to its stored procedures.
    void collectLinkedValues(const DSReportParameters& parameters, ValueSets& linked) const;

    // --- The group that is shown alone.
    DSDrillDownParameters* drillDown() const noexcept { return drillDown_.get(); }
    // The group path becomes the drill-down's, or empty.
    void setDrillDown(std::unique_ptr<DSDrillDownParameters> drillDown);
    const GroupPath& groupPath() const noexcept { return groupPath_; }
    void setGroupPath(const GroupPath& path) noexcept { groupPath_ = path; }
    WORD getDrillDownLevel() const noexcept;

    // --- Shared variables, as the main report hands them to a subreport.
    FLFormulaVariableSet* formulaVariables() const noexcept { return variables_.get(); }
    void setFormulaVariables(const FLFormulaVariableSet* variables);

    // --- Alerts whose records alone are shown.
    bool hasSelection() const noexcept { return filtersByAlerts_ || !selectedAlerts_.empty(); }
    const std::vector<CountedPtr<RDReportAlert>>& selectedAlerts() const noexcept { return selectedAlerts_; }
    RDReportAlert* findSelectedAlert(TextView name) const;
    void addSelectedAlert(RDReportAlert& alert);
    void clearSelections() noexcept;

    // With `ignoreDrillDown`, this set's own drill-down doesn't count, but `other` must have none; likewise
    // alerts with `ignoreAlerts`.
    bool isEqual(const DSDataSourceParameters& other, bool ignoreDrillDown, bool ignoreAlerts) const;
    bool isEqual(const CZObject& other) const override;

    ErrorNumber save(TslvStream& stream) const override;
    // Into a new set.
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // None where the archive has no set.
    static ErrorNumber readFromArchive(CArchive& archive, std::unique_ptr<DSDataSourceParameters>& set);

private:
    friend class DSReportParameters;

    // None for a main report.
    const RDPromptingVarLinkObject* subreportLinks() const;
    bool takeProcedureValues(RDPromptingVarFieldDefinition& field);
    void exchangeWithThoseForLater(const std::vector<RDPromptingVarFieldDefinition*>& needed);
    bool hasSameDrillDown(const DSDataSourceParameters& other) const;
    bool hasSameSelection(const DSDataSourceParameters& other) const;
    void fields(RecordFields& record);
    void alertFields(RecordFields& record);
    void takeOlderProcedureValues();

    std::weak_ptr<DataDocument*> document_;
    ValueSets values_;
    ValueSets valuesForLater_;
    std::unique_ptr<DSDrillDownParameters> drillDown_;
    GroupPath groupPath_;
    CountedPtr<FLFormulaVariableSet> variables_;
    bool ignoreVariables_ = false;
    std::vector<CountedPtr<RDReportAlert>> selectedAlerts_;
    bool filtersByAlerts_ = false;
};

}  // namespace varnock
