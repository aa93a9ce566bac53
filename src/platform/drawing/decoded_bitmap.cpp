#include "platform/drawing/decoded_bitmap.h"

#include <algorithm>
#include <new>

#include <tiffio.h>

#include "platform/base/byte_order.h"
#include "platform/drawing/bitmap.h"

namespace varnock {

LONG pixelsPerMetre(double perInch) {
    constexpr LONG metresPerThousandInches = 254;  // in tenths: 1000 inches are 25.4 metres
    const double value = perInch * 10000 / metresPerThousandInches;
    return value > 0 && value < 1e7 ? static_cast<LONG>(value + 0.5) : 0;
}

PictureFailure failureOfSize(std::int64_t width, std::int64_t height, int bitCount) {
    const std::int64_t most = bitCount == 1 ? Bitmap::maximumPixels : maxPixels;
    if (width < 1 || height < 1) return PictureFailure::damaged;
    if (width > Bitmap::maximumExtent || height > Bitmap::maximumExtent || width * height > most) {
        return PictureFailure::tooLarge;
    }
    return PictureFailure::none;
}

PictureFailure createPixels(std::optional<NewPackedBitmap>& bitmap, std::int64_t width, std::int64_t height,
                            SIZE pixelsPerMetre, int bitCount) {
    const PictureFailure failure = failureOfSize(width, height, bitCount);
    if (failure != PictureFailure::none) return failure;
    bitmap.emplace(static_cast<LONG>(width), static_cast<LONG>(height), bitCount, pixelsPerMetre);
    if (!*bitmap) throw std::bad_alloc();
    return PictureFailure::none;
}

int orientationIn(std::span<const BYTE> cameraNotes) {
    constexpr WORD shortNumber = 3;
    constexpr std::size_t entrySize = 12;
    const bool isLittle = !cameraNotes.empty() && cameraNotes[0] == 'I';
    const auto numberAt = [&]<class Number>(std::size_t at, Number) -> Number {
        if (at + sizeof(Number) > cameraNotes.size()) return 0;
        return isLittle ? loadLittle<Number>(&cameraNotes[at]) : loadBig<Number>(&cameraNotes[at]);
    };
    const auto wordAt = [&](std::size_t at) { return numberAt(at, WORD{}); };
    const std::size_t list = numberAt(4, DWORD{});
    for (std::size_t i = 0; i < wordAt(list); ++i) {
        const std::size_t entry = list + 2 + entrySize * i;
        if (wordAt(entry) != TIFFTAG_ORIENTATION || wordAt(entry + 2) != shortNumber) continue;
        const int orientation = wordAt(entry + 8);
        return orientation <= ORIENTATION_LEFTBOT ? orientation : ORIENTATION_TOPLEFT;
    }
    return ORIENTATION_TOPLEFT;
}

DecodedPicture uprightPicture(NewPackedBitmap& bitmap, SIZE size, SIZE pixelsPerMetre, int orientation) {
    if (orientation <= ORIENTATION_TOPLEFT) return {.bitmap = bitmap.take()};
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
