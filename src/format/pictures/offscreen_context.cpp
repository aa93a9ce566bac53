#include "format/pictures/offscreen_context.h"

#include <algorithm>

#include "foundation/printing/printer.h"

namespace varnock {

OffscreenContext::OffscreenContext(SIZE size, LONG zoomNumerator, LONG zoomDenominator, Printer* printer) {
    const SIZE pixels =
        CZDrawContext(createScreenContext(), zoomNumerator, zoomDenominator).scaleToDevice(size);
    bitmap_ = Bitmap::create(std::max<LONG>(pixels.cx, 1), std::max<LONG>(pixels.cy, 1));
    if (!bitmap_) return;
    context_.attachZoomed(createBitmapContext(bitmap_), zoomNumerator, zoomDenominator);
    if (printer && printer->hasDC()) context_.setParent(&printer->getDrawContext());
    context_.device()->patBlt({0, 0, bitmap_->width(), bitmap_->height()}, rasterOperation::whiteness);
}

BitmapPtr OffscreenContext::finish() {
    context_.detach();
    return std::move(bitmap_);
}

}  // namespace varnock
