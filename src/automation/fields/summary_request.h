// Creates the summary that a host requests by its operation and operands.
#pragma once

#include "automation/fields/field_enumerations_interfaces.h"
#include "automation/frame/arguments.h"
#include "fields/manager/field_manager_base.h"

namespace varnock {

class RDAreaPair;
class RDSummaryFieldDefinition;

// Whether this type of summary suits the field's values. For a percentage, the field must be a summary.
bool isValidSummaryFieldCombination(host::QVSummaryType type, const RDFieldDefinition& field);

// Refuses a second field, such as the weights of an average, if its values aren't numbers.
void requireNumbersInSecondField(const RDFieldDefinition& field);

// Returns a summary of the report or of one of its groups, and creates it if necessary. The last argument is
// the second field or the number that some operations need; for a percentage, it is the number of the outer
// group, or 0 for the report. Nothing uses a new summary yet: the caller must show it or call its `keep`.
RDSummaryFieldDefinition& findOrCreateSummary(RDAreaPair& place, const Argument& field,
                                              host::QVSummaryType type, const Argument& secondFieldOrFactor);

// Returns the settings for a cross-tab or chart that summarizes records itself: those of the field if it is a
// summary, otherwise a sum for numbers and a count for all else.
SummarySettings summaryOfRecords(RDFieldDefinition& field);

}  // namespace varnock
