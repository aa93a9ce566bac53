#include "platform/drawing/bitmap.h"

#include <cstring>
#include <fstream>
#include <functional>
#include <new>
#include <string_view>

#include "platform/drawing/png_encoding.h"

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
    return BitmapPtr(new Bitmap(width, height));
}

std::size_t Bitmap::hashOfPixels(const RECT& part) const {
    const bool isKept = isSealed_ && part == RECT{0, 0, width_, height_};
    if (isKept && sealedHash_) return *sealedHash_;
    std::size_t hash = 0;
    for (LONG y = part.top; y < part.bottom; ++y) {
        const std::string_view bytes(reinterpret_cast<const char*>(row(y) + part.left),
                                     static_cast<std::size_t>(part.width()) * sizeof(DWORD));
        hash = (hash ^ hash >> 29) * 0x9E3779B97F4A7C15 + std::hash<std::string_view>()(bytes);
    }
    if (isKept) sealedHash_ = hash;
    return hash;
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
    const std::vector<BYTE> bytes = encodePng(*this);
    std::ofstream file(path, std::ios::binary);
    return !bytes.empty() &&
           file.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes)).flush();
}

}  // namespace varnock
