// An object whose program is running, and the site through which the object notifies its item.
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
    // Closes the object. Unsaved changes are lost.
    ~RunningObject() {
        site_->item = nullptr;
        object_->Advise(nullptr);
        object_->Close();
    }
    RunningObject(const RunningObject&) = delete;
    RunningObject& operator=(const RunningObject&) = delete;

    // Returns a counted reference, which keeps the object alive if it closes itself during the call.
    CountedPtr<IServedObject> operator->() const noexcept { return object_; }

    // Whether somebody is working with the object, which then runs until it is closed.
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
