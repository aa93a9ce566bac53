// Reads and writes JPEG files.
#pragma once

#include "platform/drawing/picture_decoder.h"

namespace varnock {

class Bitmap;

// Decodes a JPEG file. `decodePicture` explains `enough`.
DecodedPicture decodeJpeg(std::span<const BYTE> bytes, SIZE enough);
// Returns a JPEG file without the metadata from cameras and programs, except for the orientation. Returns
// nothing for other files.
std::vector<BYTE> jpegWithoutNotes(std::span<const BYTE> file);
// Returns the bitmap as a JPEG file, which is small for photographs and loses hardly anything visible.
std::vector<BYTE> encodeJpeg(const Bitmap& bitmap);

}  // namespace varnock
