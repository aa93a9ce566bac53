// A picture, or an object of another program, in a report.
#pragma once

#include "model/objects/graphic_object.h"
#include "model/objects/ole_picture_item.h"
#include "platform/com/unknown.h"

namespace varnock {

class CZDrawContext;
class IOutsideImage;

class RDOleObject : public RDGraphicObject {
    VARNOCK_RUNTIME_CLASS(RDOleObject)

    // Creates an empty object for loading.
    RDOleObject() = default;
    RDOleObject(RDSection* section, std::unique_ptr<RDOleItem> item);
    ~RDOleObject() override;

    const ReportObjectKind& kind() const override;
    bool isOleObject() const override { return true; }
    bool getNaturalSize(SIZE& size) const override;
    CString getToolTipText() const override;

    RDOleItem* item() const noexcept { return item_.get(); }
    // Called when the item has changed: fits the object and its section to the item's size.
    void refitToItem();
    // Draws the part that the object shows into `rect`, which is in twips.
    void draw(CZDrawContext& context, const RECT& rect) const;
    void drawOffset(CZDrawContext& context, LONG dx, LONG dy) const;
    // Returns the picture as a packed bitmap, or null if the item has no bitmap.
    GlobalBlockPtr getBitmap() const;
    // Writes the picture as a packed bitmap, without a record around it.
    ErrorNumber writeImageBits(TslvStream& stream) const;

    // --- A picture that a host shows instead, from the section's format event to the next one.
    void setTemporaryPicture(ItemPicture picture) { temporaryPicture_ = std::move(picture); }
    // Returns the host's picture or else the item's. The result is empty if there is neither.
    ItemPicture shownPicture() const;
    // The host's object from which the picture was taken, or null.
    CountedPtr<IUnknown> temporaryPictureObject;
    void releaseTemporaryState() override;
    bool hasTemporaryState() const noexcept override;

    // Deletes the item from the file.
    void releaseResources() override;

    ErrorNumber save(TslvStream& stream) const override;
    ErrorNumber loadBody(TslvStream& stream, RDSection& section) override;
    ErrorNumber loadArchive(CArchive& archive) override;
    ErrorNumber writeGeometry(TslvStream& stream) const override;

    HRESULT exportToExchange(IOutsideReportObject* target) override;
    HRESULT importFromExchange(IOutsideReportObject* source, bool direct) override;
    HRESULT getExchangeClassId(CLSID& out) const override;

private:
    void setItem(std::unique_ptr<RDOleItem> item);
    void fields(RecordFields& record);

    std::unique_ptr<RDOleItem> item_;
    ItemPicture temporaryPicture_;
    // Saved, but not used.
    LONG oleReserved_ = 0;
};

}  // namespace varnock
