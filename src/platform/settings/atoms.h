// Names by which a host program passes settings to the library, such as "QVWLCID9" for a language. They
// ignore case.
#pragma once

#include "platform/text/string.h"

namespace varnock {

// Adds a name, which must be deleted as often as it was added.
void addGlobalAtom(TextView name);
bool findGlobalAtom(TextView name);
void deleteGlobalAtom(TextView name);

}  // namespace varnock
