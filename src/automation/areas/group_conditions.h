// How groups are formed, as hosts say it: for the groups of a report and those of cross-tabs and charts.
#pragma once

#include "automation/areas/area_enumerations_interfaces.h"
#include "platform/com/variant.h"

namespace varnock {

class RDFieldDefinition;
class RDGroupOptions;
class RDValueRangeList;

// The engine numbers the conditions of each type of values from 0. Refuses what the field doesn't have.
LONG groupConditionFor(const RDFieldDefinition& field, host::QVGroupCondition condition);
host::QVGroupCondition groupConditionOf(const RDGroupOptions& options) noexcept;
// Texts and numbers are, which have no periods.
bool isGroupedByValue(const RDGroupOptions& options) noexcept;
// The condition stays where the new field has it too.
void setGroupField(RDGroupOptions& options, RDFieldDefinition& field);

// An array of two rows, names and formulas. All refuse for groups that are not in a specified order.
Variant specifiedGroupsToVariant(const RDGroupOptions& options);
RDValueRangeList specifiedGroupsFromVariant(const RDGroupOptions& options, const VARIANT& groups);
void setSpecifiedGroupsFromVariant(RDGroupOptions& options, const VARIANT& groups);

}  // namespace varnock
