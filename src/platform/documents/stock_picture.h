// What stands behind the picture objects that hosts make (platform/com/stock_objects.h).
#pragma once

#include "platform/com/unknown.h"
#include "platform/documents/item_picture.h"

namespace varnock {

// An empty one for any other object.
ItemPicture pictureOfObject(IUnknown* object);

}  // namespace varnock
