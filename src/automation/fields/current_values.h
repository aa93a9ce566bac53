// The members for the values that a parameter has in the next run. Hosts can read the values only while the
// report uses the parameter.
#pragma once

#include "automation/fields/field_enumerations_interfaces.h"
#include "automation/fields/parameter_values.h"
#include "automation/frame/member_frame.h"

namespace varnock {

class RDPromptingVarFieldDefinition;

host::QVDiscreteOrRangeKind discreteOrRangeKindOf(const RDPromptingVarFieldDefinition& parameter);

struct CurrentValueMembers {
    using Parameter = RDPromptingVarFieldDefinition;

    static bool IsCurrentValueSet(Parameter& parameter);
    static bool NeedsCurrentValue(Parameter& parameter);
    static void ClearCurrentValueAndRange(Parameter& parameter);

    static Variant CurrentValue(Parameter& parameter);
    static void SetCurrentValue(Parameter& parameter, Argument value, Argument type);
    static std::size_t NumberOfCurrentValues(Parameter& parameter);
    static Variant GetNthCurrentValue(Parameter& parameter, std::int16_t index);
    static void AddCurrentValue(Parameter& parameter, Argument value);

    static std::size_t NumberOfCurrentRanges(Parameter& parameter);
    static void GetNthCurrentRange(Parameter& parameter, std::int16_t index, Out<VARIANT> start,
                                   Out<VARIANT> end, Out<host::QVRangeInfo> bounds);
    static void AddCurrentRange(Parameter& parameter, Argument start, Argument end, host::QVRangeInfo bounds);
};

}  // namespace varnock
