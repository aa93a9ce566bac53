// Pictures made of pixels: drawing surfaces, and the packed form in which they travel and are stored.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "platform/drawing/pens.h"
#include "platform/memory/global_blocks.h"

namespace varnock {

// A packed bitmap is this header, the colour table and the pixel rows, from the bottom row up unless the
// height is negative.
struct BITMAPINFOHEADER {
    DWORD biSize = 40;
    LONG biWidth = 0;
    LONG biHeight = 0;
    WORD biPlanes = 1;
    WORD biBitCount = 0;
    DWORD biCompression = 0;
    DWORD biSizeImage = 0;
    LONG biXPelsPerMeter = 0;
    LONG biYPelsPerMeter = 0;
    DWORD biClrUsed = 0;
    DWORD biClrImportant = 0;
};
static_assert(sizeof(BITMAPINFOHEADER) == 40);

enum class BitmapCompression : DWORD { none = 0, rle8 = 1, rle4 = 2, bitFields = 3 };

// Where the parts of a packed bitmap lie; every part is inside the bytes that were looked at.
struct PackedBitmapLayout {
    LONG width = 0;
    LONG height = 0;  // rows, above 0
    bool topDown = false;
    int bitCount = 0;
    BitmapCompression compression = BitmapCompression::none;
    std::size_t headerSize = 0;
    std::size_t colourOffset = 0;
    std::size_t colourCount = 0;
    std::size_t colourSize = 4;  // 3 in the oldest form
    std::size_t bitsOffset = 0;
    std::array<DWORD, 3> masks{};  // red, green and blue of 16- and 32-bit pixels

    std::size_t rowBytes() const {
        return (static_cast<std::size_t>(width) * static_cast<std::size_t>(bitCount) + 31) / 32 * 4;
    }
};

// Nothing when the bytes are no whole bitmap of a known form.
std::optional<PackedBitmapLayout> readPackedBitmap(std::span<const BYTE> packed);

// A surface of 32-bit pixels, 0xAARRGGBB, rows from the top down. Drawing on it leaves it opaque.
class Bitmap final : public HandleObject {
public:
    static constexpr HandleKind kind = HandleKind::bitmap;
    // Wider or higher ones are refused, as are those of more than a gigabyte.
    static constexpr LONG maximumExtent = 32767;
    static constexpr std::int64_t maximumPixels = 1 << 28;

    // Black; none for an impossible size or when memory is exhausted.
    static CountedPtr<Bitmap> create(LONG width, LONG height);
    // With `transparent` the fourth byte of 32-bit pixels says how much the others cover, and they were
    // multiplied by it; else it means nothing.
    static CountedPtr<Bitmap> fromPacked(std::span<const BYTE> packed, bool transparent = false);

    LONG width() const noexcept { return width_; }
    LONG height() const noexcept { return height_; }
    DWORD* row(LONG y) noexcept {
        return pixels_.data() + static_cast<std::size_t>(y) * static_cast<std::size_t>(width_);
    }
    const DWORD* row(LONG y) const noexcept { return const_cast<Bitmap*>(this)->row(y); }
    bool isTransparent() const noexcept { return transparent_; }
    // Black outside the surface.
    COLORREF pixel(LONG x, LONG y) const noexcept;

    // The whole surface as a packed bitmap of 24 or 32 bits a pixel; none when memory is exhausted.
    GlobalBlockPtr toPacked(int bitCount = 24, LONG pixelsPerMetre = 3780) const;
    // For looking at a result.
    bool writePng(const char* path) const;

private:
    Bitmap(LONG width, LONG height);

    LONG width_;
    LONG height_;
    bool transparent_ = false;
    std::vector<DWORD> pixels_;
};

using BitmapPtr = CountedPtr<Bitmap>;

}  // namespace varnock
