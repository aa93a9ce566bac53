// Objects of other programs and still pictures that stand in a report.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/documents/document_item.h"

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

    // The item becomes a picture.
    ErrorNumber createFromPictureFile(TextView path);
    bool createFromEnhMetafile(MetafilePtr metafile);
    // At its own size when the extent, in 0.01 mm, is empty.
    bool createFromMetafile(std::span<const BYTE> windowsMetafile, SIZE extent = {});
    bool createFromDib(GlobalBlockPtr bitmap);

    // False when the item is no link or its source has no name.
    bool getLinkSource(CString& name) const;
    // Fails like every update, as long as no link can be bound to its source.
    bool updateLinkRebinding() { return updateLink(); }

    // Stretched over a rectangle in the context's logical units. Drawing that asks for itself again succeeds
    // without doing anything.
    bool drawStretched(DeviceContext& context, const RECT& target);

private:
    bool drawing_ = false;
};

// The links of a document, as a links dialog shows and updates them.
class CZOleLinkInfo {
public:
    explicit CZOleLinkInfo(bool checkSources) noexcept : checkSources_(checkSources) {}

    // A link whose source is gone is left as it is.
    bool updateLink(CZOleItem& link) const;
    static bool monikerSourceExists(const Moniker& moniker);

private:
    bool checkSources_;
};

}  // namespace varnock
