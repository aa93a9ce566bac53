// The contents of the picture objects that hosts create (platform/com/stock_objects.h).
#pragma once

#include "platform/com/unknown.h"
#include "platform/documents/item_picture.h"

namespace varnock {

// Returns the picture of an object from `varnockCreatePicture` or `varnockLoadPicture`, and an empty one for
// other objects.
ItemPicture pictureOfObject(IUnknown* object);

}  // namespace varnock
