// Packed bitmaps, the form in which bitmaps are stored and exchanged.
// Specified in [MS-WMF] as DeviceIndependentBitmap.
#pragma once

#include <array>
#include <optional>
#include <span>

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

// The positions of a packed bitmap's parts, which are all checked to be inside its bytes.
struct PackedBitmapLayout {
    LONG width = 0;
    LONG height = 0;  // always positive
    bool topDown = false;
    int bitCount = 0;
    BitmapCompression compression = BitmapCompression::none;
    std::size_t headerSize = 0;
    std::size_t colourOffset = 0;
    std::size_t colourCount = 0;
    std::size_t colourSize = 4;  // bytes per colour in the table; 3 with the oldest header
    std::size_t bitsOffset = 0;
    std::array<DWORD, 3> masks{};  // red, green and blue of 16- and 32-bit pixels

    std::size_t rowBytes() const {
        return (static_cast<std::size_t>(width) * static_cast<std::size_t>(bitCount) + 31) / 32 * 4;
    }
};

// Reads the layout. Returns nothing unless the bytes are a complete bitmap of a known form.
std::optional<PackedBitmapLayout> readPackedBitmap(std::span<const BYTE> packed);

// A new packed bitmap of 1, 24 or 32 bits per pixel, which is black at first. With 1 bit per pixel, 1 is
// white.
class NewPackedBitmap {
public:
    // The size must be within the limits of `Bitmap`.
    NewPackedBitmap(LONG width, LONG height, int bitCount, SIZE pixelsPerMetre) noexcept;

    // False when memory is exhausted.
    explicit operator bool() const noexcept { return static_cast<bool>(block_); }
    std::size_t rowBytes() const noexcept { return rowBytes_; }
    // Returns a row, counted from the top.
    BYTE* row(std::size_t y) const noexcept {
        return block_->data() + bitsOffset_ + (height_ - 1 - y) * rowBytes_;
    }
    GlobalBlockPtr take() noexcept { return std::move(block_); }

private:
    std::size_t rowBytes_;
    std::size_t height_;
    std::size_t bitsOffset_;
    GlobalBlockPtr block_;
};

}  // namespace varnock
