// Pictures that leave the library as PNG files.
#pragma once

#include <vector>

#include "platform/drawing/bitmap.h"

namespace varnock {

// The bytes of a PNG file without transparency; none on failure.
std::vector<BYTE> encodePng(const Bitmap& bitmap);

}  // namespace varnock
