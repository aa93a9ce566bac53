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
    const std::size_t pixelSize = bitCount == 32 ? 4 : 3;
    const std::size_t rowBytes = (static_cast<std::size_t>(width_) * pixelSize + 3) / 4 * 4;
    GlobalBlockPtr block =
        GlobalBlock::allocate(sizeof(BITMAPINFOHEADER) + rowBytes * static_cast<std::size_t>(height_));
    if (!block) return {};
    BITMAPINFOHEADER header;
    header.biWidth = width_;
    header.biHeight = height_;
    header.biBitCount = static_cast<WORD>(pixelSize * 8);
    header.biSizeImage = static_cast<DWORD>(block->size() - sizeof header);
    header.biXPelsPerMeter = header.biYPelsPerMeter = pixelsPerMetre;
    std::memcpy(block->data(), &header, sizeof header);
    BYTE* target = block->data() + sizeof header;
    for (LONG y = height_ - 1; y >= 0; --y, target += rowBytes) {
        const DWORD* source = row(y);
        if (pixelSize == 4) {
            std::memcpy(target, source, rowBytes);
            continue;
        }
        for (LONG x = 0; x < width_; ++x) std::memcpy(target + x * 3, &source[x], 3);
    }
    return block;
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
