// A white bitmap with the screen's resolution, on which callers draw in twips.
#pragma once

#include "foundation/drawing/draw_context.h"

namespace varnock {

class Printer;

class OffscreenContext {
public:
    // The size is in twips before the zoom. Text is measured on the printer, if there is one.
    OffscreenContext(SIZE size, LONG zoomNumerator, LONG zoomDenominator, Printer* printer);

    // False when the bitmap can't be made.
    explicit operator bool() const noexcept { return static_cast<bool>(bitmap_); }
    CZDrawContext& context() noexcept { return context_; }
    // Ends the drawing and returns the bitmap.
    BitmapPtr finish();

private:
    BitmapPtr bitmap_;
    CZDrawContext context_;
};

}  // namespace varnock
