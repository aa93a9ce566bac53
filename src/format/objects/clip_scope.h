// Nothing is drawn outside a rectangle for as long as it lives.
#pragma once

#include "foundation/drawing/draw_context.h"

namespace varnock {

class ClipScope {
public:
    // The context has a device. Lines on the right and bottom edge are still inside.
    ClipScope(CZDrawContext& context, const RECT& twips)
        : context_(context), state_(context.device()->save()) {
        const RECT box = context.toDeviceRect(twips);
        context.device()->intersectClip(RECT{box.left, box.top, box.right + 1, box.bottom + 1});
    }
    ~ClipScope() {
        // The device gets its former font back, so the context must not think that its own is selected.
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
