#include "platform/drawing/decoded_bitmap.h"

#include <algorithm>
#include <new>

#include <tiffio.h>

#include "platform/drawing/bitmap.h"

namespace varnock {

LONG pixelsPerMetre(double perInch) {
    constexpr LONG metresPerThousandInches = 254;  // in tenths of a metre
    const double value = perInch * 10000 / metresPerThousandInches;
    return value > 0 && value < 1e7 ? static_cast<LONG>(value + 0.5) : 0;
}

PictureFailure createPixels(std::optional<NewPackedBitmap>& bitmap, std::int64_t width, std::int64_t height,
                            SIZE pixelsPerMetre, int bitCount) {
    const std::int64_t most = bitCount == 1 ? Bitmap::maximumPixels : mostPixels;
    if (width < 1 || height < 1) return PictureFailure::damaged;
    if (width > Bitmap::maximumExtent || height > Bitmap::maximumExtent || width * height > most) {
        return PictureFailure::tooLarge;
    }
    bitmap.emplace(static_cast<LONG>(width), static_cast<LONG>(height), bitCount, pixelsPerMetre);
    if (!*bitmap) throw std::bad_alloc();
    return PictureFailure::none;
}

DecodedPicture uprightPicture(const NewPackedBitmap& bitmap, SIZE size, SIZE pixelsPerMetre,
                              int orientation) {
    const auto [width, height] = size;
    const auto isOneOf = [orientation](auto... others) { return ((orientation == others) || ...); };
    const bool isSideways = orientation >= ORIENTATION_LEFTTOP;
    const bool fromRight =
        isOneOf(ORIENTATION_TOPRIGHT, ORIENTATION_BOTRIGHT, ORIENTATION_RIGHTBOT, ORIENTATION_LEFTBOT);
    const bool fromBottom =
        isOneOf(ORIENTATION_BOTRIGHT, ORIENTATION_BOTLEFT, ORIENTATION_RIGHTTOP, ORIENTATION_RIGHTBOT);
    std::optional<NewPackedBitmap> result;
    if (isSideways) {
        std::swap(pixelsPerMetre.cx, pixelsPerMetre.cy);
        createPixels(result, height, width, pixelsPerMetre);
    } else {
        createPixels(result, width, height, pixelsPerMetre);
    }
    for (LONG y = 0; y < height; ++y) {
        const BYTE* pixel = bitmap.row(static_cast<std::size_t>(y));
        const LONG down = fromBottom ? height - 1 - y : y;
        for (LONG x = 0; x < width; ++x, pixel += 3) {
            const LONG across = fromRight ? width - 1 - x : x;
            BYTE* const row = result->row(static_cast<std::size_t>(isSideways ? across : down));
            std::copy_n(pixel, 3, row + std::ptrdiff_t{3} * (isSideways ? down : across));
        }
    }
    return {result->take(), PictureFailure::none, isSideways};
}

}  // namespace varnock
