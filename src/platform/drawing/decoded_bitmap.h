// What the readers of picture files have in common.
#pragma once

#include "platform/drawing/packed_bitmap.h"
#include "platform/drawing/picture_decoder.h"

namespace varnock {

constexpr std::int64_t mostPixels = std::int64_t{1} << 27;

inline DecodedPicture failedPicture(PictureFailure failure) {
    return {.failure = failure};
}

// 0 for what can't be believed.
LONG pixelsPerMetre(double perInch);
// Makes a bitmap of 24 bits a pixel, or one, unless its size alone is a failure.
PictureFailure createPixels(std::optional<NewPackedBitmap>& bitmap, std::int64_t width, std::int64_t height,
                            SIZE pixelsPerMetre, int bitCount = 24);
// The picture as it was seen, from 24 bits a pixel. The TIFF library numbers the orientations.
DecodedPicture uprightPicture(const NewPackedBitmap& bitmap, SIZE size, SIZE pixelsPerMetre, int orientation);

}  // namespace varnock
