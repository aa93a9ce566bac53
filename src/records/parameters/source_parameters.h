// All that one data source needs to know of a run: it is found again by these.
#pragma once

#include <functional>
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

    // None for a main report.
    const RDPromptingVarLinkObject* subreportLinks() const;

    // --- One value set for each parameter field that was in use, also while it isn't.
    const ValueSets& values() const noexcept { return values_; }
    DSPromptingVarValue* findValue(WORD parameterNumber) const;
    // None for a parameter that no run needs values for, or that a link supplies.
    DSPromptingVarValue* findNeededValue(const RDPromptingVarFieldDefinition& field) const;
    // Made when there is none. It counts as soon as a run needs it.
    DSPromptingVarValue& valueOf(RDPromptingVarFieldDefinition& field);
    // In the place of the set of the same parameter, if there is one.
    DSPromptingVarValue& setValue(std::unique_ptr<DSPromptingVarValue> value);
    // Each set takes the first default value of its field.
    ErrorNumber setDefaultValues();
    // `checkLinks`: a subreport gets the values of linked parameters from its main report.
    bool isComplete(bool requireValues, bool checkLinks) const;
    // Adds missing sets, and lists those that somebody has to fill.
    ErrorNumber syncWithParameterFields(bool requireValues, bool checkLinks, PromptList* toPrompt = nullptr);
    // For the set of a data source, whose records go with the values that it has: those of parameters that
    // have come into use since come from `run`. True when somebody has given one.
    bool takeMissingValues(const DSDataSourceParameters& run);
    // Records are read for the others.
    void dropUnusedValues();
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

    // Whether the values of this set are those of `run`, but for the parameters that may differ.
    bool hasValuesOf(const DSDataSourceParameters& run,
                     const std::function<bool(WORD)>& mayDiffer = {}) const;
    // Whether records that were read for this set are those of `run`, or of the whole report that its group
    // is in. A parameter that had no values then has none to differ in.
    bool serves(const DSDataSourceParameters& run, bool wholeReport = false) const;
    bool isEqual(const CZObject& other) const override;

    ErrorNumber save(TslvStream& stream) const override;
    // Into a new set.
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // None where the archive has no set.
    static ErrorNumber readFromArchive(CArchive& archive, std::unique_ptr<DSDataSourceParameters>& set);

private:
    friend class DSReportParameters;

    bool takeProcedureValues(RDPromptingVarFieldDefinition& field);
    bool hasSameDrillDown(const DSDataSourceParameters& other) const;
    bool hasSameSelection(const DSDataSourceParameters& other) const;
    void fields(RecordFields& record);
    void alertFields(RecordFields& record);
    void takeOlderProcedureValues();

    std::weak_ptr<DataDocument*> document_;
    ValueSets values_;
    std::unique_ptr<DSDrillDownParameters> drillDown_;
    GroupPath groupPath_;
    CountedPtr<FLFormulaVariableSet> variables_;
    bool ignoreVariables_ = false;
    std::vector<CountedPtr<RDReportAlert>> selectedAlerts_;
    bool filtersByAlerts_ = false;
};

}  // namespace varnock
