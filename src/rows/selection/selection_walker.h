// Derives conditions on single fields from a selection formula, by running its code with fields in place of
// their values.
#pragma once

#include <functional>

namespace varnock {

class DSPromptingVarValue;
class RDFormulaFieldDefinitionBase;
class RDPromptingVarFieldDefinition;
class SelectionConditionTree;

// Returns the values of a parameter in this run, or null.
using ParameterLookup = std::function<const DSPromptingVarValue*(const RDPromptingVarFieldDefinition&)>;

// Adds the formula's conditions to the tree. Returns true if they are equivalent to the formula; otherwise
// the formula must still be evaluated for each record.
// If `parameters` is empty, parameters have their first default values, and boolean parameters are unknown.
// With `formulasAsFields`, conditions may be on formula fields; otherwise the code of these formulas is also
// analysed.
bool analyzeSelectionFormula(const RDFormulaFieldDefinitionBase& formula, const ParameterLookup& parameters,
                             SelectionConditionTree& tree, bool formulasAsFields = false);

}  // namespace varnock
