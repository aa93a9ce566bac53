// Names that a host announces to everybody in the process; they ignore case.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// A name announced twice must be withdrawn twice.
void addGlobalAtom(TextView name);
bool findGlobalAtom(TextView name);
void deleteGlobalAtom(TextView name);

}  // namespace varnock
