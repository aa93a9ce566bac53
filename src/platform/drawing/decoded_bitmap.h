// Functions that the readers of picture files share.
#pragma once

#include "platform/drawing/packed_bitmap.h"
#include "platform/drawing/picture_decoder.h"

namespace varnock {

constexpr std::int64_t maxPixels = std::int64_t{1} << 27;

inline DecodedPicture failedPicture(PictureFailure failure) {
    return {.failure = failure};
}

// Converts a resolution from pixels per inch. Returns 0 if it is implausible.
LONG pixelsPerMetre(double perInch);
// Returns `PictureFailure::none` if a picture of this size is supported. Pictures with one bit per pixel may
// be larger than those with 24.
PictureFailure failureOfSize(std::int64_t width, std::int64_t height, int bitCount = 24);
// Creates `bitmap`, unless `failureOfSize` refuses its size.
PictureFailure createPixels(std::optional<NewPackedBitmap>& bitmap, std::int64_t width, std::int64_t height,
                            SIZE pixelsPerMetre, int bitCount = 24);
// Returns the orientation in a photograph's Exif data as a constant of the TIFF library, such as
// ORIENTATION_TOPLEFT.
int orientationIn(std::span<const BYTE> cameraNotes);
// Rotates and mirrors a bitmap of 24 bits per pixel until it is upright. If it already is, returns `bitmap`
// itself.
DecodedPicture uprightPicture(NewPackedBitmap& bitmap, SIZE size, SIZE pixelsPerMetre, int orientation);

}  // namespace varnock
