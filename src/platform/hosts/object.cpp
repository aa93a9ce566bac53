#include "platform/hosts/object.h"

namespace varnock::host {

Object::Object(IUnknown* object) : object_(queryInterface<IDispatch>(object)) {
    if (object && !object_) throw Error(E_NOINTERFACE);
}

IUnknown* Object::existing() const {
    if (!object_) throw Error(E_POINTER);
    return object_.get();
}

void Object::query(const IID& id, void* out) const {
    throwIfFailed(existing()->QueryInterface(id, static_cast<void**>(out)));
}

}  // namespace varnock::host
