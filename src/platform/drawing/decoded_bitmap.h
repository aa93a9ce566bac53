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
// What is wrong with a size alone, for pictures of 24 bits a pixel, or of one.
PictureFailure failureOfSize(std::int64_t width, std::int64_t height, int bitCount = 24);
// Makes a bitmap, unless its size is a failure.
PictureFailure createPixels(std::optional<NewPackedBitmap>& bitmap, std::int64_t width, std::int64_t height,
                            SIZE pixelsPerMetre, int bitCount = 24);
// How a camera was held, by what it notes of a photograph in the form of a TIFF file. The TIFF library
// numbers the orientations.
int orientationIn(std::span<const BYTE> cameraNotes);
// The picture as it was seen, from 24 bits a pixel; the bitmap itself where nothing is to be turned.
DecodedPicture uprightPicture(NewPackedBitmap& bitmap, SIZE size, SIZE pixelsPerMetre, int orientation);

}  // namespace varnock
