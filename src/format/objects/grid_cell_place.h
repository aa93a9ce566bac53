// The position of a field or text that a grid has formatted for one of its cells.
#pragma once

#include "platform/base/types.h"

namespace varnock {

struct GridCellPlace {
    WORD rowLine = 0;
    WORD columnLine = 0;
    // Added to the object's position.
    POINT offset;
};

}  // namespace varnock
