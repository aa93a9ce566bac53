// The device context and the rectangle in which a graph is drawn.
#pragma once

#include "scene.h"

namespace varnock::chart {

struct Environment {
    Handle port = 0;
    RECT destination;

    // Returns none if the handle has been closed.
    DeviceContextPtr context() const { return HandleTable::instance().find<DeviceContext>(port); }
    POINT toVirtual(POINT device) const;
    RECT toDevice(const RECT& rect) const;
};

}  // namespace varnock::chart
