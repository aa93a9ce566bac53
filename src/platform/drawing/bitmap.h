// Bitmaps: pictures made of pixels, on which device contexts can draw.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "platform/drawing/jpeg_source.h"
#include "platform/drawing/packed_bitmap.h"
#include "platform/drawing/pens.h"

namespace varnock {

// A surface of 32-bit pixels, 0xAARRGGBB, rows from the top down. Drawing on it leaves it opaque.
class Bitmap final : public HandleObject {
public:
    static constexpr HandleKind kind = HandleKind::bitmap;
    // The largest width and height, and the largest number of pixels, which take a gigabyte.
    static constexpr LONG maximumExtent = 32767;
    static constexpr std::int64_t maximumPixels = 1 << 28;

    // Creates a black bitmap, or returns null if the size is impossible. Throws std::bad_alloc instead of
    // returning null for lack of memory, because a picture mustn't silently be left out.
    static CountedPtr<Bitmap> create(LONG width, LONG height);
    // Unpacks a packed bitmap, or returns null if it is damaged or too large. With `transparent`, the fourth
    // byte of a 32-bit pixel is its opacity, and the colours are already multiplied by it; otherwise that
    // byte is ignored.
    static CountedPtr<Bitmap> fromPacked(std::span<const BYTE> packed, bool transparent = false);
    // Wraps a packed bitmap that never changes, or returns null if it is damaged or too large. Unpacks it
    // only when pixels are read, which isn't necessary if a PDF file already contains the picture or embeds
    // its JPEG file.
    static CountedPtr<Bitmap> ofPacked(GlobalBlockPtr packed);

    LONG width() const noexcept { return width_; }
    LONG height() const noexcept { return height_; }
    DWORD* row(LONG y) {
        if (pixels_.empty()) unpack();
        return pixels_.data() + static_cast<std::size_t>(y) * static_cast<std::size_t>(width_);
    }
    const DWORD* row(LONG y) const { return const_cast<Bitmap*>(this)->row(y); }
    bool isTransparent() const noexcept { return transparent_; }
    // Returns the JPEG file that the whole bitmap was read from, or null.
    const JpegSource* jpeg() const noexcept { return jpeg_.get(); }
    void setJpeg(JpegSourcePtr jpeg) noexcept { jpeg_ = std::move(jpeg); }
    // Returns black outside the surface.
    COLORREF pixel(LONG x, LONG y) const;

    // Returns the colours of a part that has at most two, such as a bar code, scan or signature. None if it
    // has more.
    std::optional<std::array<DWORD, 2>> twoColours(const RECT& part) const;
    // Returns the part scaled down to `size`, where each pixel is the mean of those that it replaces.
    CountedPtr<Bitmap> shrunk(const RECT& part, SIZE size) const;

    // Returns a hash that identifies the part's pixels. The hash of a whole bitmap may be that of its packed
    // data or JPEG file, so equal pixels can have different hashes. The part must lie inside the surface.
    std::size_t hashOfPixels(const RECT& part) const;

    // Returns the whole surface as a packed bitmap of 24 or 32 bits per pixel, or null if memory is
    // exhausted.
    GlobalBlockPtr toPacked(int bitCount = 24, LONG pixelsPerMetre = 3780) const;
    // Writes the bitmap to a file, to look at results of tests.
    bool writePng(const char* path) const;

private:
    Bitmap(LONG width, LONG height, GlobalBlockPtr packed = {});
    static bool isPossibleSize(LONG width, LONG height) noexcept;
    void unpack();

    LONG width_;
    LONG height_;
    bool transparent_ = false;
    GlobalBlockPtr packed_;
    mutable std::optional<std::size_t> hashOfPacked_;
    JpegSourcePtr jpeg_;
    // Empty until `unpack` fills it.
    std::vector<DWORD> pixels_;
};

using BitmapPtr = CountedPtr<Bitmap>;

// Returns how many pixels to keep of a row that is `inches` long on paper: about 300 per inch, as nobody sees
// more. Each kept pixel replaces the same whole number of pixels, so that lines stay equally thick.
LONG pixelsInPrint(LONG pixels, double inches);

}  // namespace varnock
