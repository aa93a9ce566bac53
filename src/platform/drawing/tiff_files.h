// Reads TIFF files.
#pragma once

#include "platform/drawing/picture_decoder.h"

namespace varnock {

DecodedPicture decodeTiff(std::span<const BYTE> bytes);

}  // namespace varnock
