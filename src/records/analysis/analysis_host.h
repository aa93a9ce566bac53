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
    // Returns the number of level ranges, each of which has its own records. There is more than one only if
    // the server groups records.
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
    // Discards the cross-tab's grids, and what it stores for each group (`DSObjectInstance`).
    virtual void discardCrossTabData(RDGridObject& crossTab) = 0;
    // Discards the object's value grids. With `removeInstances`, also deletes what it stores for each group
    // (`DSObjectInstance`); otherwise, only the pictures in it.
    virtual void discardAnalysisData(RDAnalysisObject& object, bool removeInstances) = 0;

protected:
    ~AnalysisHost() = default;
};

// The data source whose records are to be selected.
class SelectionSource {
public:
    // Returns the values of the report's parameters.
    virtual std::vector<const DSPromptingVarValue*> getParameterValues() const = 0;
    // Compiles the formula with the source's cursor, so that the values of parameters become constants in the
    // code.
    virtual ErrorNumber compileWithValues(RDFormulaFieldDefinition& formula) = 0;
    // Collects the conditions that restrict a drill-down to its group. Other sources have none.
    virtual ErrorNumber collectDrillDownRanges(std::vector<SelectionNode>& ranges) = 0;
    // Returns the conditions of the alerts by which a viewer selects records. Leaves out alerts on groups.
    virtual std::vector<RDFormulaFieldDefinition*> getParameterSelections() const = 0;

protected:
    ~SelectionSource() = default;
};

}  // namespace varnock
