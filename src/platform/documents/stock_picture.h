// The contents of the picture objects that hosts create (platform/com/stock_objects.h).
#pragma once

#include "platform/com/unknown.h"
#include "platform/documents/item_picture.h"

namespace varnock {

// Returns an empty picture for any other object.
ItemPicture pictureOfObject(IUnknown* object);

}  // namespace varnock
