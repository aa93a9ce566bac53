// Fields that are in use can't be deleted.
#pragma once

namespace varnock {

class RDFieldDefinition;

// Refuses with the first place that uses the field.
void requireUnused(const RDFieldDefinition& field);

}  // namespace varnock
