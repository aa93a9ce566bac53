// A host's name for a field, as an object.
#pragma once

#include "platform/com/dispatch.h"
#include "platform/text/string.h"

namespace varnock {

// Has the interface IFieldName. None when memory is exhausted.
CountedPtr<IDispatch> createFieldName(TextView name) noexcept;

}  // namespace varnock
