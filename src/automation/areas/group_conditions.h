// Converts the conditions and specified groups of hosts to those of the engine and back, for the groups of
// reports, cross-tabs and charts.
#pragma once

#include "automation/areas/area_enumerations_interfaces.h"
#include "platform/com/variant.h"

namespace varnock {

class RDFieldDefinition;
class RDGroupOptions;
class RDValueRangeList;

// Returns the engine's code for the condition. Each type of values has its own codes, from 0. Refuses
// conditions that don't suit the field.
LONG groupConditionFor(const RDFieldDefinition& field, host::QVGroupCondition condition);
host::QVGroupCondition groupConditionOf(const RDGroupOptions& options) noexcept;
// Whether the type of the group's field allows only a group for each value, as for texts and numbers.
bool isGroupedByValue(const RDGroupOptions& options) noexcept;
// Keeps the condition if it suits the new field, otherwise resets it.
void setGroupField(RDGroupOptions& options, RDFieldDefinition& field);

// Convert the specified groups to and from an array of two rows, names and formulas. All refuse if the groups
// aren't in a specified order.
Variant specifiedGroupsToVariant(const RDGroupOptions& options);
RDValueRangeList specifiedGroupsFromVariant(const RDGroupOptions& options, const VARIANT& groups);
void setSpecifiedGroupsFromVariant(RDGroupOptions& options, const VARIANT& groups);

}  // namespace varnock
