// The summary that a host asks for by its operation and operands.
#pragma once

#include "automation/fields/field_enumerations_interfaces.h"
#include "automation/frame/arguments.h"
#include "fields/manager/field_manager_base.h"

namespace varnock {

class RDAreaPair;
class RDSummaryFieldDefinition;

// Whether the field's values can be summed up in that way. For a percentage, the field must be a summary.
bool isValidSummaryFieldCombination(host::QVSummaryType type, const RDFieldDefinition& field);

// For the second field of a summary or running total, such as the weights of an average.
void requireNumbersInSecondField(const RDFieldDefinition& field);

// Over the report or one of its groups. The last argument is the second field or the number of operations
// that take one, and for a percentage the level of the whole. Nobody claims a new one yet.
RDSummaryFieldDefinition& findOrCreateSummary(RDAreaPair& place, const Argument& field,
                                              host::QVSummaryType type, const Argument& secondFieldOrFactor);

// For a cross-tab or chart that sums up records by itself. A summary tells how its own field is to be summed
// up; otherwise numbers are added, and the rest counted.
SummarySettings summaryOfRecords(RDFieldDefinition& field);

}  // namespace varnock
