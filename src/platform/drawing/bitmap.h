// Pictures made of pixels, to be drawn on and to be drawn.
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
    // Wider or higher ones are refused, as are those of more than a gigabyte.
    static constexpr LONG maximumExtent = 32767;
    static constexpr std::int64_t maximumPixels = 1 << 28;

    // Black; none for an impossible size. std::bad_alloc is thrown, as a picture must not be left out for it.
    static CountedPtr<Bitmap> create(LONG width, LONG height);
    // With `transparent`, the fourth byte of a 32-bit pixel is its opacity, by which its colours were
    // multiplied; else that byte means nothing.
    static CountedPtr<Bitmap> fromPacked(std::span<const BYTE> packed, bool transparent = false);
    // The same for a block that stays as it is. It is unpacked when the first pixel is asked for: a document
    // that has the picture, or takes a photograph's own file, asks for none.
    static CountedPtr<Bitmap> ofPacked(GlobalBlockPtr packed);

    LONG width() const noexcept { return width_; }
    LONG height() const noexcept { return height_; }
    DWORD* row(LONG y) {
        if (pixels_.empty()) unpack();
        return pixels_.data() + static_cast<std::size_t>(y) * static_cast<std::size_t>(width_);
    }
    const DWORD* row(LONG y) const { return const_cast<Bitmap*>(this)->row(y); }
    bool isTransparent() const noexcept { return transparent_; }
    // What all the pixels were read from.
    const JpegSource* jpeg() const noexcept { return jpeg_.get(); }
    void setJpeg(JpegSourcePtr jpeg) noexcept { jpeg_ = std::move(jpeg); }
    // Black outside the surface.
    COLORREF pixel(LONG x, LONG y) const;

    // The colours of codes, scans and signatures; none where the part has more than two.
    std::optional<std::array<DWORD, 2>> twoColours(const RECT& part) const;
    // A part in fewer pixels, each the mean of those whose place it takes.
    CountedPtr<Bitmap> shrunk(const RECT& part, SIZE size) const;

    // Equal for equal pixels that come from equal blocks or files. The part lies inside the surface.
    std::size_t hashOfPixels(const RECT& part) const;

    // The whole surface as a packed bitmap of 24 or 32 bits a pixel; none when memory is exhausted.
    GlobalBlockPtr toPacked(int bitCount = 24, LONG pixelsPerMetre = 3780) const;
    // For looking at a result.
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
    // Empty until it is unpacked.
    std::vector<DWORD> pixels_;
};

using BitmapPtr = CountedPtr<Bitmap>;

// How many pixels are left of a row that is so long on paper, where some 300 to the inch are as many as one
// sees. Whole numbers of pixels become one, so that lines stay even.
LONG pixelsInPrint(LONG pixels, double inches);

}  // namespace varnock
