// A pointer that counts as a use of its object. The object's owner may still delete it: the pointer becomes
// null when the object announces its deletion.
#pragma once

#include <functional>
#include <utility>

#include "foundation/objects/dependants.h"

namespace varnock {

// Calls the object's `addUse` and `releaseUse`, but not `releaseUse` after the object has announced its
// deletion.
template <class T>
class ObservedUse final : private CZObject {
public:
    ObservedUse() = default;
    explicit ObservedUse(T* object) { set(object); }
    ObservedUse(const ObservedUse& other) : CZObject(other) { set(other.object_); }
    ObservedUse& operator=(const ObservedUse& other) {
        set(other.object_);
        return *this;
    }
    ~ObservedUse() override { set(nullptr); }

    // Adds the use of the new object before it releases that of the old one.
    void set(T* object) {
        if (object == object_) return;
        if (object) {
            object->addDependant(this);
            object->addUse();
        }
        if (T* old = std::exchange(object_, object)) {
            old->removeDependant(this);
            old->releaseUse();
        }
    }
    // Sets a function that is called when the object announces its deletion. By then this pointer is null,
    // and the function may delete this `ObservedUse`.
    void whenEnded(std::function<void(T&)> handler) { ended_ = std::move(handler); }

    T* get() const noexcept { return object_; }
    T* operator->() const noexcept { return object_; }
    T& operator*() const noexcept { return *object_; }
    explicit operator bool() const noexcept { return object_ != nullptr; }

private:
    void update(CZObject* sender, DWORD hint1, WordParam) override {
        if (hint1 != hint::deleted || sender != object_) return;
        T& object = *std::exchange(object_, nullptr);
        object.removeDependant(this);
        if (const std::function<void(T&)> handler = ended_) handler(object);
    }

    T* object_ = nullptr;
    std::function<void(T&)> ended_;
};

}  // namespace varnock
