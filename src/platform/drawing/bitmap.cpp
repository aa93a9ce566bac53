#include "platform/drawing/bitmap.h"

#include <cairo.h>

#include <cstring>
#include <new>

namespace varnock {

Bitmap::Bitmap(LONG width, LONG height)
    : HandleObject(kind),
      width_(width),
      height_(height),
      pixels_(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), 0xFF000000) {}

BitmapPtr Bitmap::create(LONG width, LONG height) {
    if (width < 1 || height < 1 || width > maximumExtent || height > maximumExtent ||
        std::int64_t{width} * height > maximumPixels) {
        return {};
    }
    try {
        return BitmapPtr(new Bitmap(width, height));
    } catch (const std::bad_alloc&) {
        return {};
    }
}

COLORREF Bitmap::pixel(LONG x, LONG y) const noexcept {
    if (x < 0 || y < 0 || x >= width_ || y >= height_) return black;
    const DWORD pixel = row(y)[x];
    return rgb(static_cast<BYTE>(pixel >> 16), static_cast<BYTE>(pixel >> 8), static_cast<BYTE>(pixel));
}

GlobalBlockPtr Bitmap::toPacked(int bitCount, LONG pixelsPerMetre) const {
    NewPackedBitmap packed(width_, height_, bitCount, {pixelsPerMetre, pixelsPerMetre});
    if (!packed) return {};
    for (LONG y = 0; y < height_; ++y) {
        BYTE* target = packed.row(static_cast<std::size_t>(y));
        const DWORD* source = row(y);
        if (bitCount == 32) {
            std::memcpy(target, source, packed.rowBytes());
            continue;
        }
        for (LONG x = 0; x < width_; ++x) std::memcpy(target + x * 3, &source[x], 3);
    }
    return packed.take();
}

bool Bitmap::writePng(const char* path) const {
    cairo_surface_t* surface = cairo_image_surface_create_for_data(
        reinterpret_cast<unsigned char*>(const_cast<DWORD*>(pixels_.data())), CAIRO_FORMAT_RGB24, width_,
        height_, width_ * 4);
    const bool written = cairo_surface_write_to_png(surface, path) == CAIRO_STATUS_SUCCESS;
    cairo_surface_destroy(surface);
    return written;
}

}  // namespace varnock
