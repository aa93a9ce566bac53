// A pointer to an object with another owner. It becomes null when the object announces its deletion.
#pragma once

#include "foundation/objects/dependants.h"

namespace varnock {

class ObjectObserver : protected CZObject {
public:
    ObjectObserver() = default;
    // The copy registers itself, because the base class copies no registrations.
    ObjectObserver(const ObjectObserver& other) : CZObject(other) { observe(other.object_); }
    ObjectObserver& operator=(const ObjectObserver& other) {
        observe(other.object_);
        return *this;
    }

protected:
    // Registers with the new object before it ends the old registration. If both are the same
    // object, it has two registrations for a moment and keeps one. Null just ends the observation.
    void observe(CZObjectWithDependencies* object) {
        if (object) object->addDependant(this);
        if (object_) object_->removeDependant(this);
        object_ = object;
    }
    CZObjectWithDependencies* object() const noexcept { return object_; }

private:
    void update(CZObject* sender, DWORD hint1, WordParam) override {
        // Ends the registration while the sender still exists. `notifyDependants` allows this
        // during its walk.
        if (sender == object_ && hint1 == hint::deleted) observe(nullptr);
    }

    CZObjectWithDependencies* object_ = nullptr;
};

template <class T>
class ObservedPtr : public ObjectObserver {
public:
    ObservedPtr() = default;
    ObservedPtr(T* object) { observe(object); }

    // The cast needs a complete `T` that derives from `CZObjectWithDependencies`.
    T* get() const noexcept { return static_cast<T*>(object()); }
    T* operator->() const noexcept { return get(); }
    explicit operator bool() const noexcept { return object() != nullptr; }
};

}  // namespace varnock
