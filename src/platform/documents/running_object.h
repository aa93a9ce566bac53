// An object whose program runs, and the object's way back to the item that shows it.
#pragma once

#include "platform/com/interface_object.h"
#include "platform/documents/document_item.h"
#include "platform/documents/object_server.h"

namespace varnock {

class COleClientItem::RunningObject {
public:
    RunningObject(CountedPtr<IServedObject> object, COleClientItem& item)
        : object_(std::move(object)), site_(new Site(item)) {
        object_->Advise(site_.get());
    }
    // What the object didn't save is lost.
    ~RunningObject() {
        site_->item = nullptr;
        object_->Advise(nullptr);
        object_->Close();
    }
    RunningObject(const RunningObject&) = delete;
    RunningObject& operator=(const RunningObject&) = delete;

    // Shared, since an object may end itself during a call.
    CountedPtr<IServedObject> operator->() const noexcept { return object_; }

    // Somebody works with the object, which runs until it is closed.
    bool isActive = false;

private:
    struct Site : InterfaceObject<IObjectSite> {
        explicit Site(COleClientItem& shown) : item(&shown) {}
        HRESULT OnChange(ItemChange change, DWORD detail) override {
            const CountedPtr<Site> kept(this);
            try {
                if (item) item->objectChanged(change, detail);
                return S_OK;
            } catch (const std::bad_alloc&) {
                return E_OUTOFMEMORY;
            } catch (...) {
                return E_UNEXPECTED;
            }
        }
        COleClientItem* item;
    };

    CountedPtr<IServedObject> object_;
    CountedPtr<Site> site_;
};

}  // namespace varnock
