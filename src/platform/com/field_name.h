// An object for the name of a field, which hosts can pass instead of the field.
#pragma once

#include "platform/com/dispatch.h"
#include "platform/text/string.h"

namespace varnock {

// Returns an object with the interface IFieldName, or none if memory is exhausted.
CountedPtr<IDispatch> createFieldName(TextView name) noexcept;

}  // namespace varnock
