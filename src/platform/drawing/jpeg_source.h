// What pictures remember of the JPEG file that they were.
#pragma once

#include <memory>
#include <vector>

#include "platform/base/types.h"

namespace varnock {

// Such files are the smallest form of photographs, so documents hold them as they are.
struct JpegSource {
    // Without what cameras tell. Empty when readers would show something else, as of inks or a turned
    // picture.
    std::vector<BYTE> file;
    bool isGrey = false;
};

// None for other pictures.
using JpegSourcePtr = std::shared_ptr<const JpegSource>;

}  // namespace varnock
