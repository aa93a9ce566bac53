// The values and limits that hosts give to parameters.
#pragma once

#include "automation/frame/arguments.h"
#include "fields/values/value_copy.h"

namespace varnock {

class RDPromptingVarFieldDefinition;

// Whether hosts can give parameters values of the type.
bool isParameterType(ValueType type);

// Returns the type that the argument names, or else the parameter's own. Refuses types that no parameter can
// have, with DISP_E_TYPEMISMATCH.
ValueType parameterTypeOf(const RDPromptingVarFieldDefinition& parameter, const Argument& type);
// Returns no value if the argument isn't given. Refuses values of another type with DISP_E_TYPEMISMATCH.
ValueCopy parameterValueOf(ValueType type, const Argument& value);

// Refuse values beyond the parameter's limits, and ranges that end before they start, if limits are turned
// on.
void checkLimits(const RDPromptingVarFieldDefinition& parameter, ValueType type, const ValueCopy& value);
void checkLimits(const RDPromptingVarFieldDefinition& parameter, const ValueCopy& start,
                 const ValueCopy& end);

enum class Limit { minimum, maximum };
Variant limitToVariant(const RDPromptingVarFieldDefinition& parameter, Limit which);
// Sets a limit and, unless the database defines the parameter, turns limits on. Deletes default values beyond
// the limit, except for the types `date` and `time`.
void setLimit(RDPromptingVarFieldDefinition& parameter, Limit which, const Argument& value);

}  // namespace varnock
