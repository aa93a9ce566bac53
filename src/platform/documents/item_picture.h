// What an embedded or linked object shows, as its storage keeps it for programs that can't run the object.
#pragma once

#include "platform/drawing/metafile.h"
#include "platform/storage/storage.h"

namespace varnock {

enum class DrawAspect : DWORD { content = 1, thumbnail = 2, icon = 4, print = 8 };

// A metafile of the enhanced form or a packed bitmap; neither for an object that shows nothing.
struct ItemPicture {
    DrawAspect aspect = DrawAspect::content;
    SIZE extent{};  // in 0.01 mm
    MetafilePtr metafile{};
    GlobalBlockPtr bitmap{};  // never changed
    JpegSourcePtr jpeg{};     // of the bitmap

    explicit operator bool() const noexcept { return metafile || bitmap; }
    // Stretched over a rectangle in the context's logical units.
    bool draw(DeviceContext& context, const RECT& target) const;
};

// The stored picture for the aspect; an empty one when there is none that can be used.
ItemPicture readItemPicture(IStorage& storage, DrawAspect aspect);
// Still pictures of other programs are kept as picture files.
ItemPicture readStillPicture(IStorage& storage, DrawAspect aspect);
HRESULT writeItemPicture(IStorage& storage, const ItemPicture& picture);

}  // namespace varnock
