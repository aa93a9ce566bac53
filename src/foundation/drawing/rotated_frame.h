// A rectangle whose content is laid out as if unturned and drawn turned by 90 or 270 degrees.
#pragma once

#include "platform/base/types.h"

namespace varnock {

// A rectangle whose content is turned by 90 or 270 degrees. The functions don't support other angles, not
// even 0: they return points unchanged and empty rectangles.
struct RotatedFrame {
    RECT frame;
    WORD angle = 0;

    POINT rotatePoint(POINT point) const;
    RECT rotateRect(const RECT& rectangle) const;
    // `unrotatePoint` reverses `rotatePoint`, and `unrotateRect` reverses `rotateRect`.
    POINT unrotatePoint(POINT point) const;
    RECT unrotateRect(const RECT& rectangle) const;
};

}  // namespace varnock
