// The JPEG file that a picture was read from.
#pragma once

#include <memory>
#include <vector>

#include "platform/base/types.h"

namespace varnock {

// A JPEG file. Documents embed it unchanged, because it is the smallest form of a photograph.
struct JpegSource {
    // The file without its metadata. Empty if other programs would show it differently, for instance because
    // it has CMYK colours or is rotated.
    std::vector<BYTE> file;
    bool isGrey = false;
};

// Null for pictures that weren't read from a JPEG file.
using JpegSourcePtr = std::shared_ptr<const JpegSource>;

}  // namespace varnock
