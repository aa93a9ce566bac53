// Writes bitmaps as PNG files.
#pragma once

#include <vector>

#include "platform/drawing/bitmap.h"

namespace varnock {

// Returns a PNG file without transparency, or nothing if that fails.
std::vector<BYTE> encodePng(const Bitmap& bitmap);

}  // namespace varnock
