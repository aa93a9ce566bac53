// Objects of other programs and still pictures that stand in a report.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/documents/object_dialogs.h"

namespace varnock {

class CZDoc;
class TslvStream;

class CZOleItem : public COleClientItem {
    VARNOCK_RUNTIME_CLASS(CZOleItem)

    explicit CZOleItem(CZDoc* document = nullptr);

    // The record holds the item's place; the object itself lies in the item's own storage.
    ErrorNumber save(TslvStream& stream);
    ErrorNumber load(TslvStream& stream);
    ErrorNumber saveObject();
    ErrorNumber loadObject();
    // Back to what the storage holds.
    ErrorNumber reloadObject() { return loadObject(); }

    // The item becomes a picture.
    ErrorNumber createFromPictureFile(TextView path);
    bool createFromEnhMetafile(MetafilePtr metafile);
    // At its own size when the extent, in 0.01 mm, is empty.
    bool createFromMetafile(std::span<const BYTE> windowsMetafile, SIZE extent = {});
    bool createFromDib(GlobalBlockPtr bitmap, JpegSourcePtr jpeg = {});

    // False when the item is no link or its source has no name.
    bool getLinkSource(CString& name) const;
    // These two accept a link's source whose class has changed. The user is told when nothing was created.
    bool createRebinding(const ItemCreation& wanted);
    bool updateLinkRebinding();

    // Stretched over a rectangle in the context's logical units. While the item is being drawn, further calls
    // succeed without doing anything.
    bool drawStretched(DeviceContext& context, const RECT& target);

private:
    bool drawing_ = false;
};

// Tells the user that an object's program failed, unless the item takes the failure itself.
void reportObjectFailure(COleClientItem& item);

// The links of a report. Their sources can be looked for before they are updated.
class CZOleLinkInfo : public COleUILinkInfo {
public:
    CZOleLinkInfo(const COleDocument& document, bool checkSources) noexcept
        : COleUILinkInfo(document), checkSources_(checkSources) {}

    // A link whose source is gone is left as it is.
    bool updateLink(COleClientItem& link) const override;
    static bool monikerSourceExists(const Moniker& moniker);

private:
    bool checkSources_;
};

}  // namespace varnock
