// Finds out what a selection formula says about single fields, by running its code over fields in place of
// values.
#pragma once

#include <functional>

namespace varnock {

class DSPromptingVarValue;
class RDFormulaFieldDefinitionBase;
class RDPromptingVarFieldDefinition;
class SelectionConditionTree;

// The values of a parameter in this run; none when it has none.
using ParameterLookup = std::function<const DSPromptingVarValue*(const RDPromptingVarFieldDefinition&)>;

// Adds the formula's conditions to the tree. True when they say all that the formula says; otherwise it must
// still be evaluated for each record. Without a look-up, parameters have their first default values, and
// nothing is known of those that are true or false. With `formulasAsFields` the conditions may be on formula
// fields; otherwise those are walked in place.
bool analyzeSelectionFormula(const RDFormulaFieldDefinitionBase& formula, const ParameterLookup& parameters,
                             SelectionConditionTree& tree, bool formulasAsFields = false);

}  // namespace varnock
