#include "platform/drawing/bitmap.h"

#include <cassert>
#include <cmath>
#include <cstring>
#include <fstream>
#include <functional>
#include <new>
#include <string_view>

#include "platform/drawing/png_encoding.h"

namespace varnock {

Bitmap::Bitmap(LONG width, LONG height, GlobalBlockPtr packed)
    : HandleObject(kind), width_(width), height_(height), packed_(std::move(packed)) {
    if (!packed_)
        pixels_.resize(static_cast<std::size_t>(width) * static_cast<std::size_t>(height), 0xFF000000);
}

bool Bitmap::isPossibleSize(LONG width, LONG height) noexcept {
    return width >= 1 && height >= 1 && width <= maximumExtent && height <= maximumExtent &&
           std::int64_t{width} * height <= maximumPixels;
}

BitmapPtr Bitmap::create(LONG width, LONG height) {
    return isPossibleSize(width, height) ? BitmapPtr(new Bitmap(width, height)) : nullptr;
}

BitmapPtr Bitmap::ofPacked(GlobalBlockPtr packed) {
    const std::optional<PackedBitmapLayout> layout = readPackedBitmap(packed->bytes());
    if (!layout || !isPossibleSize(layout->width, layout->height)) return {};
    return BitmapPtr(new Bitmap(layout->width, layout->height, std::move(packed)));
}

void Bitmap::unpack() {
    pixels_ = std::move(fromPacked(packed_->bytes())->pixels_);
}

std::optional<std::array<DWORD, 2>> Bitmap::twoColours(const RECT& part) const {
    constexpr DWORD opaque = 0xFF000000;
    std::array<DWORD, 2> colours;
    colours.fill(row(part.top)[part.left] | opaque);
    for (LONG y = part.top; y < part.bottom; ++y) {
        for (const DWORD pixel : std::span(row(y) + part.left, row(y) + part.right)) {
            const DWORD colour = pixel | opaque;
            if (colour == colours[0] || colour == colours[1]) continue;
            if (colours[0] != colours[1]) return std::nullopt;
            colours[1] = colour;
        }
    }
    return colours;
}

BitmapPtr Bitmap::shrunk(const RECT& part, SIZE size) const {
    const BitmapPtr made = create(size.cx, size.cy);
    made->transparent_ = transparent_;
    const auto edge = [](LONG from, LONG length, LONG index, LONG count) {
        return from + static_cast<LONG>(std::int64_t{length} * index / count);
    };
    for (LONG y = 0; y < size.cy; ++y) {
        const LONG top = edge(part.top, part.height(), y, size.cy);
        const LONG bottom = edge(part.top, part.height(), y + 1, size.cy);
        for (LONG x = 0; x < size.cx; ++x) {
            const LONG left = edge(part.left, part.width(), x, size.cx);
            const LONG right = edge(part.left, part.width(), x + 1, size.cx);
            std::array<std::uint64_t, 4> sums{};
            for (LONG line = top; line < bottom; ++line) {
                for (const DWORD pixel : std::span(row(line) + left, row(line) + right)) {
                    for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += pixel >> 8 * i & 0xFF;
                }
            }
            const auto count =
                static_cast<std::uint64_t>(right - left) * static_cast<std::uint64_t>(bottom - top);
            DWORD mean = 0;
            for (std::size_t i = 0; i < sums.size(); ++i)
                mean |= static_cast<DWORD>((sums[i] + count / 2) / count) << 8 * i;
            made->row(y)[x] = mean;
        }
    }
    return made;
}

std::size_t Bitmap::hashOfPixels(const RECT& part) const {
    assert(part.left >= 0 && part.top >= 0 && part.right <= width_ && part.bottom <= height_);
    if (packed_ && part == RECT{0, 0, width_, height_}) {
        if (!hashOfPacked_) {
            const bool hasFile = jpeg_ && !jpeg_->file.empty();
            const std::span<const BYTE> source = hasFile ? std::span(jpeg_->file) : packed_->bytes();
            hashOfPacked_ =
                std::hash<std::string_view>()({reinterpret_cast<const char*>(source.data()), source.size()});
        }
        return *hashOfPacked_;
    }
    std::size_t hash = 0;
    for (LONG y = part.top; y < part.bottom; ++y) {
        const std::string_view bytes(reinterpret_cast<const char*>(row(y) + part.left),
                                     static_cast<std::size_t>(part.width()) * sizeof(DWORD));
        hash = (hash ^ hash >> 29) * 0x9E3779B97F4A7C15 + std::hash<std::string_view>()(bytes);
    }
    return hash;
}

COLORREF Bitmap::pixel(LONG x, LONG y) const {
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

LONG pixelsInPrint(LONG pixels, double inches) {
    constexpr double maxDotsPerInch = 300;
    const double together = std::round(pixels / (maxDotsPerInch * std::abs(inches)));
    return together > 1 ? std::max(static_cast<LONG>(pixels / together), LONG{1}) : pixels;
}

}  // namespace varnock
