// The fields within a text, as a collection for hosts.
#pragma once

#include "foundation/automation/collection.h"

namespace varnock {

class RDTextObject;

CountedPtr<CZCollection> createFieldElements(RDTextObject& text);

}  // namespace varnock
