// Names that a host registers for all code in the process to find. They ignore case.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Adds a name, which must be deleted as often as it was added.
void addGlobalAtom(TextView name);
bool findGlobalAtom(TextView name);
void deleteGlobalAtom(TextView name);

}  // namespace varnock
