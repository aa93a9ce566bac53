// The picture or embedded object that an OLE object of the report shows.
#pragma once

#include <cassert>

#include "foundation/document/ole_item.h"

namespace varnock {

class RDOleObject;

class RDOleItem : public CZOleItem {
    VARNOCK_RUNTIME_CLASS(RDOleItem)

    explicit RDOleItem(CZDoc* document = nullptr) : CZOleItem(document) {}

    RDOleObject* owner() const noexcept { return owner_; }
    // Sets the owner if there is none, otherwise clears it. To replace the owner, callers must first clear
    // it.
    void setOwner(RDOleObject* owner) noexcept {
        assert(!owner_ || !owner);
        owner_ = owner_ ? nullptr : owner;
    }

    // Returns the item's size in twips. If it isn't known, returns false and the size of an icon.
    bool getExtentInTwips(SIZE& size) const;

    ErrorNumber save(TslvStream& stream);
    // Loads the item. If it is damaged, tells the user, leaves an empty picture and returns the error.
    ErrorNumber load(TslvStream& stream);
    static ErrorNumber read(TslvStream& stream, std::unique_ptr<RDOleItem>& item);
    void Serialize(CArchive& archive) override;

    // Fits the owner to the item's new size.
    void OnChange(ItemChange change, DWORD detail) override;

private:
    void becomeEmptyPicture();

    RDOleObject* owner_ = nullptr;
};

}  // namespace varnock
