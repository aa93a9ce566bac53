// Refuses to delete fields that are in use.
#pragma once

namespace varnock {

class RDFieldDefinition;

// Refuses if the field is in use, and names the first place that uses it.
void requireUnused(const RDFieldDefinition& field);

}  // namespace varnock
