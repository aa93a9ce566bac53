// Reads pictures from blocks of bytes, as databases store them.
#pragma once

#include <span>

#include "model/objects/picture_crop.h"
#include "platform/documents/item_picture.h"

namespace varnock {

struct PictureObject {
    ItemPicture picture;
    // In twips; 0 if the picture doesn't say.
    SIZE size;
    // See DecodedPicture.
    bool wasSideways = false;

    explicit operator bool() const noexcept { return static_cast<bool>(picture); }
};

// Reads packed bitmaps, metafiles, picture files, previews in PostScript files, and objects of other
// programs. Of such an object, it reads the stored picture: data never starts a program. Returns an empty
// object for anything else. See `decodePicture` for `enough`.
PictureObject pictureBlobToHandle(std::span<const BYTE> bytes, SIZE enough = {});

// Drops the pixels that can't be seen in print if the whole picture is printed in the size `shown`, in twips.
// Keeps all pixels of pictures with two colours, such as bar codes, scans and signatures.
void dropUnseenPixels(ItemPicture& picture, SIZE shown);

// Returns the part of a picture that its crop leaves, as a packed bitmap or a metafile, for callers that get
// the picture without the object that crops it. Returns null if nothing is cropped. `size` is that of the
// whole picture, in twips.
CountedPtr<HandleObject> croppedPicture(const ItemPicture& picture, SIZE size, PictureCrop crop);

}  // namespace varnock
