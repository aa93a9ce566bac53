// How groups are formed, as hosts say it: for the groups of a report and those of cross-tabs and charts.
#pragma once

#include <optional>

#include "automation/areas/area_enumerations_interfaces.h"
#include "fields/value_types.h"

namespace varnock {

class RDFieldDefinition;
class RDGroupOptions;
class RDValueRangeList;

// Whether values of the type can be grouped in more ways than by their value.
bool hasGroupConditions(ValueType type) noexcept;
// The engine numbers the conditions of each type of values from 0. None for what the type doesn't have.
std::optional<LONG> groupConditionFromAutomation(ValueType type, host::QVGroupCondition condition) noexcept;
std::optional<host::QVGroupCondition> groupConditionToAutomation(ValueType type, LONG code) noexcept;
// Like `groupConditionFromAutomation`, but refuses what the field doesn't have.
LONG groupConditionFor(const RDFieldDefinition& field, host::QVGroupCondition condition);

// `none` without a field.
ValueType groupedType(const RDGroupOptions& options) noexcept;
// The condition stays where the new field has it too.
void setGroupField(RDGroupOptions& options, RDFieldDefinition& field);

// An array of two rows, names and formulas. All refuse for groups that are not in a specified order.
Variant specifiedGroupsToVariant(const RDGroupOptions& options);
RDValueRangeList specifiedGroupsFromVariant(const RDGroupOptions& options, const VARIANT& groups);
void setSpecifiedGroupsFromVariant(RDGroupOptions& options, const VARIANT& groups);

}  // namespace varnock
