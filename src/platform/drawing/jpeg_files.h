// Reads and writes JPEG files.
#pragma once

#include "platform/drawing/picture_decoder.h"

namespace varnock {

class Bitmap;

// `enough` is that of decodePicture.
DecodedPicture decodeJpeg(std::span<const BYTE> bytes, SIZE enough);
// The file without what cameras and programs note in it, but for how to hold the picture; empty for one of
// another kind.
std::vector<BYTE> jpegWithoutNotes(std::span<const BYTE> file);
// Small, for photographs: the eye hardly sees what it loses.
std::vector<BYTE> encodeJpeg(const Bitmap& bitmap);

}  // namespace varnock
