/*
 * Maps points and rectangles between the unturned layout of a frame and its turned drawing.
 * Rectangles go through the point functions by two opposite corners, so both kinds of conversion
 * agree.
 */
#include "foundation/drawing/rotated_frame.h"

#include <algorithm>

namespace varnock {

namespace {

template <class Turn>
RECT turnRect(WORD angle, const RECT& r, Turn turn) {
    if (angle != 90 && angle != 270) return {};
    const POINT a = turn(POINT{r.left, r.top});
    const POINT b = turn(POINT{r.right, r.bottom});
    // A turn swaps which corner is left or top, so the edges are put in order again.
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

}  // namespace

POINT RotatedFrame::rotatePoint(POINT p) const {
    switch (angle) {
        case 90:
            // In a frame of 0, 0, 100, 40, the point (10, 40) goes to (0, 90), and `unrotatePoint`
            // brings it back.
            return {frame.left - frame.bottom + p.y, frame.right + frame.top - p.x};
        case 270:
            return {frame.bottom - p.y + frame.left, frame.top - frame.right + p.x};
        default:
            return p;
    }
}

RECT RotatedFrame::rotateRect(const RECT& rectangle) const {
    return turnRect(angle, rectangle, [this](POINT p) { return rotatePoint(p); });
}

POINT RotatedFrame::unrotatePoint(POINT p) const {
    switch (angle) {
        case 90:
            return {frame.right + frame.top - p.y, frame.bottom - frame.left + p.x};
        case 270:
            return {frame.right - frame.top + p.y, frame.bottom + frame.left - p.x};
        default:
            return p;
    }
}

RECT RotatedFrame::unrotateRect(const RECT& rectangle) const {
    return turnRect(angle, rectangle, [this](POINT p) { return unrotatePoint(p); });
}

}  // namespace varnock
