// The parameters of one data source in a run: values, the group of a drill-down, shared variables and alerts.
// Later runs find the source by them.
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
    // Value sets that the user must be asked for. They remain owned by their parameter sets.
    using PromptList = std::vector<DSPromptingVarValue*>;

    explicit DSDataSourceParameters(DataDocument* document = nullptr);
    DSDataSourceParameters(const DSDataSourceParameters& other);
    DSDataSourceParameters& operator=(const DSDataSourceParameters& other);
    ~DSDataSourceParameters() override;

    // Returns null once the document has been deleted.
    DataDocument* document() const noexcept;

    // Returns the links of a subreport; null for a main report.
    const RDPromptingVarLinkObject* subreportLinks() const;

    // --- Values. Each parameter field that has ever been in use has one value set.
    const ValueSets& values() const noexcept { return values_; }
    DSPromptingVarValue* findValue(WORD parameterNumber) const;
    // Returns null for a parameter that runs don't need, or whose value a link supplies.
    DSPromptingVarValue* findNeededValue(const RDPromptingVarFieldDefinition& field) const;
    // Returns the parameter's value set, after creating it if necessary. Runs that don't need the parameter
    // ignore it.
    DSPromptingVarValue& valueOf(RDPromptingVarFieldDefinition& field);
    // Adds the value set. It replaces the existing set of the same parameter.
    DSPromptingVarValue& setValue(std::unique_ptr<DSPromptingVarValue> value);
    // Sets each value to its field's first default value, or to null if there is none.
    ErrorNumber setDefaultValues();
    // Whether all parameters that a run needs have value sets; with `requireValues`, also whether these have
    // values. With `checkLinks`, ignores parameters whose values a subreport gets from its main report.
    bool isComplete(bool requireValues, bool checkLinks) const;
    // Adds missing value sets, and lists in `toPrompt` those for which the user must be asked.
    ErrorNumber syncWithParameterFields(bool requireValues, bool checkLinks, PromptList* toPrompt = nullptr);
    // Called for the parameters of a data source. Copies from `run` the values of parameters that have come
    // into use since the records were read. Returns whether any of them was given by the user or host.
    bool copyMissingValues(const DSDataSourceParameters& run);
    // Drops the values of parameters that aren't in use, so that a later run supplies them if they are needed
    // again.
    void dropUnusedValues();
    // Called for a subreport. Collects the main report's parameter values that links pass to the subreport's
    // stored procedures.
    void collectLinkedValues(const DSReportParameters& parameters, ValueSets& linked) const;

    // --- The group that a drill-down shows.
    DSDrillDownParameters* drillDown() const noexcept { return drillDown_.get(); }
    // Sets the drill-down and its group path. If `drillDown` is null, clears both.
    void setDrillDown(std::unique_ptr<DSDrillDownParameters> drillDown);
    const GroupPath& groupPath() const noexcept { return groupPath_; }
    void setGroupPath(const GroupPath& path) noexcept { groupPath_ = path; }
    WORD getDrillDownLevel() const noexcept;

    // --- Shared variables that the main report passes to a subreport.
    FLFormulaVariableSet* formulaVariables() const noexcept { return variables_.get(); }
    void setFormulaVariables(const FLFormulaVariableSet* variables);

    // --- Selected alerts: only records that have triggered one of them are shown.
    bool hasSelection() const noexcept { return filtersByAlerts_ || !selectedAlerts_.empty(); }
    const std::vector<CountedPtr<RDReportAlert>>& selectedAlerts() const noexcept { return selectedAlerts_; }
    RDReportAlert* findSelectedAlert(TextView name) const;
    void addSelectedAlert(RDReportAlert& alert);
    void clearSelections() noexcept;

    // Whether the values of this set are equal to those in `run`, except for the parameters that `mayDiffer`
    // accepts.
    bool hasValuesOf(const DSDataSourceParameters& run,
                     const std::function<bool(WORD)>& mayDiffer = {}) const;
    // Whether records that were read for this set can be used for `run`. With `wholeReport`, accepts only
    // records of the whole report, even if `run` shows one group. Ignores parameters without values in this
    // set.
    bool serves(const DSDataSourceParameters& run, bool wholeReport = false) const;
    bool isEqual(const CZObject& other) const override;

    ErrorNumber save(TslvStream& stream) const override;
    // Must be called on a new set.
    ErrorNumber load(TslvStream& stream);
    ErrorNumber loadArchive(CArchive& archive) override;
    // `set` becomes null if the archive has none.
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
