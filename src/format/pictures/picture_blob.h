// Pictures in blocks of bytes, as databases hold them.
#pragma once

#include <span>

#include "platform/documents/item_picture.h"

namespace varnock {

struct PictureObject {
    ItemPicture picture;
    // In twips; 0 where the picture doesn't tell.
    SIZE size;
    // See DecodedPicture.
    bool wasSideways = false;

    explicit operator bool() const noexcept { return static_cast<bool>(picture); }
};

// Packed bitmaps, metafiles, picture files, the previews of PostScript files, and objects of other programs.
// Of those it is the stored picture: no program is started for data. An empty one for anything else.
PictureObject pictureBlobToHandle(std::span<const BYTE> bytes);

}  // namespace varnock
