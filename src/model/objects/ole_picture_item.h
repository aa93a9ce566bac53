// The object of another program, or the picture, that an OLE object of the report shows.
#pragma once

#include "foundation/document/ole_item.h"

namespace varnock {

class RDOleObject;

class RDOleItem : public CZOleItem {
    VARNOCK_RUNTIME_CLASS(RDOleItem)

    explicit RDOleItem(CZDoc* document = nullptr) : CZOleItem(document) {}

    RDOleObject* owner() const noexcept { return owner_; }
    // An item that has an owner loses it: it never passes from one straight to another.
    void setOwner(RDOleObject* owner) noexcept { owner_ = owner_ ? nullptr : owner; }

    // In twips. When the item doesn't know its extent: false, and the size of an icon.
    bool getExtentInTwips(SIZE& size) const;

    ErrorNumber save(TslvStream& stream);
    // After an error, which the user hears of, the item shows nothing.
    ErrorNumber load(TslvStream& stream);
    static ErrorNumber read(TslvStream& stream, std::unique_ptr<RDOleItem>& item);
    void Serialize(CArchive& archive) override;

    // The object follows the item's size.
    void OnChange(ItemChange change, DWORD detail) override;

private:
    void becomeEmptyPicture();

    RDOleObject* owner_ = nullptr;
};

}  // namespace varnock
