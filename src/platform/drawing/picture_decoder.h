// Converts picture files to packed bitmaps.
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
    GlobalBlockPtr bitmap{};  // null after a failure
    PictureFailure failure = PictureFailure::none;
    // Whether the picture lies on its side in the file, like photographs from a camera that was held upright.
    bool wasSideways = false;
    JpegSourcePtr jpeg{};
};

// Decode a BMP, PNG, JPEG or TIFF file, which its first bytes identify. If `enough` is given, a JPEG file may
// be decoded to fewer pixels, which is much faster, but to at least this size. Throw std::bad_alloc if memory
// is exhausted. `decodePictureFile` throws a CFileException if too many files are open or the disk fails.
DecodedPicture decodePicture(std::span<const BYTE> bytes, SIZE enough = {});
DecodedPicture decodePictureFile(TextView path);

}  // namespace varnock
