// A scope in which nothing is drawn outside a rectangle.
#pragma once

#include "foundation/drawing/draw_context.h"

namespace varnock {

class ClipScope {
public:
    // The context must have a device. Lines on the right and bottom edges are still drawn.
    ClipScope(CZDrawContext& context, const RECT& twips)
        : context_(context), state_(context.device()->save()) {
        const RECT box = context.toDeviceRect(twips);
        context.device()->intersectClip(RECT{box.left, box.top, box.right + 1, box.bottom + 1});
    }
    ~ClipScope() {
        // Makes the context forget its selected font, because restoring the device selects the previous one.
        context_.selectFont(nullptr);
        context_.device()->restore(state_);
    }
    ClipScope(const ClipScope&) = delete;
    ClipScope& operator=(const ClipScope&) = delete;

private:
    CZDrawContext& context_;
    int state_;
};

}  // namespace varnock
