// The root of the classes with which C++ hosts use the library's objects. The other classes are generated
// from the *.interfaces files.
#pragma once

#include "platform/com/dispatch.h"
#include "platform/hosts/error.h"

namespace varnock::host {

// A counted reference to an object of any class; `nullptr` makes an empty one.
class Object {
public:
    using Interface = IDispatch;

    Object(std::nullptr_t) noexcept {}
    // For an object that a host got through a raw interface.
    explicit Object(IUnknown* object);

    explicit operator bool() const noexcept { return static_cast<bool>(object_); }

    // Returns the same object as another class, such as FieldObject, or as a CountedPtr of a raw interface.
    // Throws Error if the object doesn't have the interface.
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
    // Returns the object. Throws Error if there is none.
    IUnknown* existing() const;
    // Returns the address for a call that returns an object through an argument.
    template <class Class>
    static typename Class::Interface** answerOf(Class& object) noexcept {
        return reinterpret_cast<typename Class::Interface**>(static_cast<Object&>(object).object_.out());
    }

private:
    void query(const IID& id, void* out) const;

    // Points to the interface that the derived class names as `Interface`.
    CountedPtr<IUnknown> object_;
};

}  // namespace varnock::host
