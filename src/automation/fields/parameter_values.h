// The values and limits that hosts give to parameters.
#pragma once

#include "automation/frame/arguments.h"
#include "fields/values/value_copy.h"

namespace varnock {

class RDPromptingVarFieldDefinition;

// Whether hosts can give parameters values of the type.
bool isParameterType(ValueType type);

// The type that the argument names, else the parameter's own. DISP_E_TYPEMISMATCH for one that no parameter
// has.
ValueType parameterTypeOf(const RDPromptingVarFieldDefinition& parameter, const Argument& type);
// No value for an argument that isn't given; DISP_E_TYPEMISMATCH for one of another type.
ValueCopy parameterValueOf(ValueType type, const Argument& value);

// Refuse what the parameter's limits, if they are on, don't allow.
void checkLimits(const RDPromptingVarFieldDefinition& parameter, ValueType type, const ValueCopy& value);
void checkLimits(const RDPromptingVarFieldDefinition& parameter, const ValueCopy& start,
                 const ValueCopy& end);

enum class Limit { minimum, maximum };
Variant limitToVariant(const RDPromptingVarFieldDefinition& parameter, Limit which);
// Turns the limits on. Default values beyond this one go, except for dates alone and times alone.
void setLimit(RDPromptingVarFieldDefinition& parameter, Limit which, const Argument& value);

}  // namespace varnock
