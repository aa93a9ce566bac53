// The values and limits that hosts give to parameters.
#pragma once

#include "automation/frame/arguments.h"
#include "automation/frame/outcome.h"
#include "fields/values/value_copy.h"

namespace varnock {

class RDPromptingVarFieldDefinition;
struct ParameterLimits;

// Whether hosts can give parameters values of the type.
bool isParameterType(ValueType type);

// The type that the argument names, else the parameter's own. DISP_E_TYPEMISMATCH for one that no parameter
// has.
ValueType parameterTypeOf(const RDPromptingVarFieldDefinition& parameter, const Argument& type);
// No value for an argument that isn't given; DISP_E_TYPEMISMATCH for one of another type.
ValueCopy parameterValueOf(ValueType type, const Argument& value);

inline constexpr Outcome valueBeyondLimits = Outcome::message(31434);
enum class Limit { minimum, maximum };
// Whether the limits are on doesn't count. They limit the length of a text.
bool isWithin(Limit which, const ParameterLimits& limits, ValueType type, const void* value);
// Refuse what the parameter's limits, if they are on, don't allow.
void checkLimits(const RDPromptingVarFieldDefinition& parameter, ValueType type, const ValueCopy& value);
void checkLimits(const RDPromptingVarFieldDefinition& parameter, const ValueCopy& start,
                 const ValueCopy& end);

Variant limitToVariant(const RDPromptingVarFieldDefinition& parameter, Limit which);
// Turns the limits on. Refused while current values lie beyond them; default values beyond this limit go,
// except for dates alone and times alone.
void setLimit(RDPromptingVarFieldDefinition& parameter, Limit which, const Argument& value);

}  // namespace varnock
