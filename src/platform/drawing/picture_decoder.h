// Picture files become packed bitmaps.
#pragma once

#include <span>

#include "platform/drawing/jpeg_source.h"
#include "platform/memory/global_blocks.h"
#include "platform/text/string.h"

namespace varnock {

enum class PictureFailure : int {
    none = 0,
    pathNotFound,
    fileNotFound,
    accessDenied,
    tooLarge,
    unknownFormat,
    unsupported,
    damaged,
};

struct DecodedPicture {
    GlobalBlockPtr bitmap{};  // none after a failure
    PictureFailure failure = PictureFailure::none;
    // Whether the file has it lying on its side, as it has photographs of a camera that was held upright.
    bool wasSideways = false;
    JpegSourcePtr jpeg{};
};

// BMP, PNG, JPEG and TIFF, told apart by their first bytes. Failures of the machine are thrown:
// std::bad_alloc, or a CFileException. With `enough`, a photograph may come in fewer pixels than it has, but
// no fewer than that, which is much faster.
DecodedPicture decodePicture(std::span<const BYTE> bytes, SIZE enough = {});
DecodedPicture decodePictureFile(TextView path);

}  // namespace varnock
