// What the first-pass analysis needs of those who own and use it.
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
    // More than one where the server groups records.
    virtual std::size_t getLevelRangeCount() const = 0;
    // The host has asked for the text of the query.
    virtual bool isQueryShown() const = 0;
    // Another number once the database may give other rows for the same report, as in a refresh.
    virtual DWORD rowsOrigin() const = 0;
    // Texts compare in another way now: the formulas that compare texts must be compiled again.
    virtual ErrorNumber recompileForStringComparison() = 0;

    // --- Throw away what was computed and is out of date.
    virtual void discardDetailGrids() = 0;
    // Its saved instances and its grid.
    virtual void discardCrossTabData(RDGridObject& crossTab) = 0;
    // `removeInstances`: the object's instances end, too. Otherwise they only drop their pictures.
    virtual void discardAnalysisData(RDAnalysisObject& object, bool removeInstances) = 0;

protected:
    ~AnalysisHost() = default;
};

// The data source whose records are to be selected.
class SelectionSource {
public:
    // Those of its report's parameters.
    virtual std::vector<const DSPromptingVarValue*> getParameterValues() const = 0;
    // With the source's cursor, so that the values of parameters are folded into the code.
    virtual ErrorNumber compileWithValues(RDFormulaFieldDefinition& formula) = 0;
    // What confines a drill-down to its group; nothing for other sources.
    virtual ErrorNumber collectDrillDownRanges(std::vector<SelectionNode>& ranges) = 0;
    // The conditions of the alerts on details that it selects by.
    virtual std::vector<RDFormulaFieldDefinition*> getParameterSelections() const = 0;

protected:
    ~SelectionSource() = default;
};

}  // namespace varnock
