// The picture of an embedded or linked object. The object's storage contains it for programs that can't run
// the object.
// Specified in [MS-OLEDS] as OLEPresentationStream.
#pragma once

#include "platform/drawing/metafile.h"
#include "platform/storage/storage.h"

namespace varnock {

enum class DrawAspect : DWORD { content = 1, thumbnail = 2, icon = 4, print = 8 };

// An enhanced metafile or a packed bitmap, or neither if the object shows nothing.
struct ItemPicture {
    DrawAspect aspect = DrawAspect::content;
    SIZE extent{};  // in 0.01 mm
    MetafilePtr metafile{};
    GlobalBlockPtr bitmap{};  // never changed
    JpegSourcePtr jpeg{};     // set if the bitmap came from a JPEG

    explicit operator bool() const noexcept { return metafile || bitmap; }
    // Draws the picture, stretched to a rectangle in the context's logical units.
    bool draw(DeviceContext& context, const RECT& target) const;
};

// Returns the stored picture for the aspect, or an empty picture if there is no usable one.
ItemPicture readItemPicture(IStorage& storage, DrawAspect aspect);
// Reads a still picture of another program, which is stored as a picture file.
ItemPicture readStillPicture(IStorage& storage, DrawAspect aspect);
HRESULT writeItemPicture(IStorage& storage, const ItemPicture& picture);

}  // namespace varnock
