// Reads and writes JPEG files.
#pragma once

#include "platform/drawing/picture_decoder.h"

namespace varnock {

class Bitmap;

DecodedPicture decodeJpeg(std::span<const BYTE> bytes);
// Small, for photographs: the eye hardly sees what it loses.
std::vector<BYTE> encodeJpeg(const Bitmap& bitmap);

}  // namespace varnock
