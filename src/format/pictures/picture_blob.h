// Pictures in blocks of bytes, as databases hold them.
#pragma once

#include <span>

#include "model/objects/picture_crop.h"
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
// Of those it is the stored picture: no program is started for data. An empty one for anything else. `enough`
// is that of decodePicture.
PictureObject pictureBlobToHandle(std::span<const BYTE> bytes, SIZE enough = {});

// Takes out the pixels that can't be seen in print, where the whole picture is that large, in twips. Codes,
// scans and signatures keep theirs.
void dropUnseenPixels(ItemPicture& picture, SIZE shown);

// A packed bitmap or a metafile of what the crop leaves, for those who get a picture without the object that
// cuts it; none when it leaves all. `size` is that of the whole picture, in twips.
CountedPtr<HandleObject> croppedPicture(const ItemPicture& picture, SIZE size, PictureCrop crop);

}  // namespace varnock
