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

    // For reading.
    RDOleObject() = default;
    RDOleObject(RDSection* section, std::unique_ptr<RDOleItem> item);
    ~RDOleObject() override;

    const ReportObjectKind& kind() const override;
    bool isOleObject() const override { return true; }
    bool getNaturalSize(SIZE& size) const override;
    CString getToolTipText() const override;

    RDOleItem* item() const noexcept { return item_.get(); }
    // The item has changed: object and section follow its size.
    void refitToItem();
    // The part that the object shows, over a rectangle in twips.
    void draw(CZDrawContext& context, const RECT& rect) const;
    void drawOffset(CZDrawContext& context, LONG dx, LONG dy) const;
    // The picture as a packed bitmap; none when the item has no bitmap.
    GlobalBlockPtr getBitmap() const;
    // The picture as a packed bitmap, without a record around it.
    ErrorNumber writeImageBits(TslvStream& stream) const;

    // --- What a host shows instead, from the section's format event to the next one.
    void setTemporaryPicture(ItemPicture picture) { temporaryPicture_ = std::move(picture); }
    // The host's picture, else the item's; an empty one without either.
    ItemPicture shownPicture() const;
    // The object that the host's picture came from, if it came from one.
    CountedPtr<IUnknown> temporaryPictureObject;
    void releaseTemporaryState() override;
    bool hasTemporaryState() const noexcept override;

    // Takes the item out of the file.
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
