// The root of the classes by which C++ hosts hold the library's objects. The others are made of the
// *.interfaces files.
#pragma once

#include "platform/com/dispatch.h"
#include "platform/hosts/error.h"

namespace varnock::host {

// A counted reference to an object of any class; `nullptr` makes an empty one.
class Object {
public:
    using Interface = IDispatch;

    Object(std::nullptr_t) noexcept {}
    // What a host got through a raw interface.
    explicit Object(IUnknown* object);

    explicit operator bool() const noexcept { return static_cast<bool>(object_); }

    // The same object as another class, such as FieldObject, or as a CountedPtr of a raw interface. Throws
    // Error when it is no such object.
    template <class Wanted>
    auto as() const {
        if constexpr (std::is_base_of_v<Object, Wanted>) {
            Wanted found(nullptr);
            query(Wanted::Interface::iid, answerOf(found));
            return found;
        } else {
            CountedPtr<Wanted> found;
            query(Wanted::iid, found.out());
            return found;
        }
    }

protected:
    // Throws Error for an empty one.
    IUnknown* existing() const;
    // Where a slot puts the object that it answers.
    template <class Class>
    static typename Class::Interface** answerOf(Class& object) noexcept {
        return reinterpret_cast<typename Class::Interface**>(static_cast<Object&>(object).object_.out());
    }

private:
    void query(const IID& id, void* out) const;

    // The interface that the derived class names as `Interface`.
    CountedPtr<IUnknown> object_;
};

}  // namespace varnock::host
