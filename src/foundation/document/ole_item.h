// Embedded or linked objects of other programs, and static pictures, in a report.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/documents/object_dialogs.h"

namespace varnock {

class CZDoc;
class TslvStream;

class CZOleItem : public COleClientItem {
    VARNOCK_RUNTIME_CLASS(CZOleItem)

    explicit CZOleItem(CZDoc* document = nullptr);

    // The record has the item's number, link flag and aspect. The object itself is in the item's storage.
    ErrorNumber save(TslvStream& stream);
    ErrorNumber load(TslvStream& stream);
    ErrorNumber saveObject();
    ErrorNumber loadObject();
    // Restores the object from its storage.
    ErrorNumber reloadObject() { return loadObject(); }

    // These turn the item into a static picture.
    ErrorNumber createFromPictureFile(TextView path);
    bool createFromEnhMetafile(MetafilePtr metafile);
    // `extent` is in 0.01 mm. If it is empty, the picture gets its own size.
    bool createFromMetafile(std::span<const BYTE> windowsMetafile, SIZE extent = {});
    bool createFromDib(GlobalBlockPtr bitmap, JpegSourcePtr jpeg = {});

    // Gets the name of the link's source. Returns false if the item isn't a link or its source has no name.
    bool getLinkSource(CString& name) const;
    // Create or update the item. If a link's source has become an object of another class, these functions
    // connect the link again. `createRebinding` tells the user if it fails.
    bool createRebinding(const ItemCreation& wanted);
    bool updateLinkRebinding();

    // Draws the item stretched over a rectangle in the context's logical units. If the item is already being
    // drawn, does nothing and returns true.
    bool drawStretched(DeviceContext& context, const RECT& target);

private:
    bool drawing_ = false;
};

// Tells the user that an object's program failed, unless the item handles the failure itself.
void reportObjectFailure(COleClientItem& item);

// The links of a report. With `checkSources`, a link is updated only if its source exists.
class CZOleLinkInfo : public COleUILinkInfo {
public:
    CZOleLinkInfo(const COleDocument& document, bool checkSources) noexcept
        : COleUILinkInfo(document), checkSources_(checkSources) {}

    // Returns false and leaves the link unchanged if its source is checked and missing.
    bool updateLink(COleClientItem& link) const override;
    static bool monikerSourceExists(const Moniker& moniker);

private:
    bool checkSources_;
};

}  // namespace varnock
