// The interfaces through which the first-pass analysis uses the data sources and their manager.
#pragma once

#include <vector>

#include "foundation/errors/error_number.h"

namespace varnock {

class DSPromptingVarValue;
class RDAnalysisObject;
class RDFormulaFieldDefinition;
class RDGridObject;
struct SelectionNode;

// The manager of the report's data sources.
class AnalysisHost {
public:
    // Returns how many sets of records the report's levels use (see `LevelRange`). There is more than one
    // only if the server groups records.
    virtual std::size_t getLevelRangeCount() const = 0;
    // Whether the host program has asked for the text of the query.
    virtual bool isQueryShown() const = 0;
    // Returns a number that changes whenever the database may return other rows for the same report, as after
    // a refresh.
    virtual DWORD rowsOrigin() const = 0;
    // Recompiles the formulas that compare texts. Called after the text order has changed.
    virtual ErrorNumber recompileForStringComparison() = 0;

    // --- Discarding computed data that is out of date.
    virtual void discardDetailGrids() = 0;
    // Deletes the cross-tab's grids and instances (`DSObjectInstance`).
    virtual void discardCrossTabData(RDGridObject& crossTab) = 0;
    // Deletes the value grids of a chart or map. With `removeInstances`, also deletes its instances
    // (`DSObjectInstance`), otherwise only the pictures in them.
    virtual void discardAnalysisData(RDAnalysisObject& object, bool removeInstances) = 0;

protected:
    ~AnalysisHost() = default;
};

// The data source whose records are to be selected.
class SelectionSource {
public:
    // Returns the values of the report's parameters.
    virtual std::vector<const DSPromptingVarValue*> getParameterValues() const = 0;
    // Compiles the formula with the parameter values of the source's run, which become constants in the code.
    virtual ErrorNumber compileWithValues(RDFormulaFieldDefinition& formula) = 0;
    // Collects the conditions that restrict a drill-down to its group. Other sources have none.
    virtual ErrorNumber collectDrillDownRanges(std::vector<SelectionNode>& ranges) = 0;
    // Returns the conditions of the selected alerts: only records that trigger one of them are shown. Leaves
    // out alerts on groups.
    virtual std::vector<RDFormulaFieldDefinition*> getParameterSelections() const = 0;

protected:
    ~SelectionSource() = default;
};

}  // namespace varnock
