// Members written as function objects (rows) instead of functions, such as `Constant Kind{host::qvDetail}`.
#pragma once

#include "automation/frame/member_frame.h"
#include "automation/frame/messages.h"

namespace varnock {

// Refuses with E_POINTER if the object's subject is deleted.
template <class Self>
void requireLiving(Self self) {
    [[maybe_unused]] std::remove_reference_t<decltype(self.object)>& living = self;
}

// A member that returns the same value for every object.
template <class Value>
struct Constant {
    Value operator()(auto self) const {
        requireLiving(self);
        return value;
    }

    Value value;
};

// A data member that hosts read and write directly. Refuses numbers that don't fit, and values that aren't
// members of an enumeration.
template <class Owner, class Value>
struct Stored {
    constexpr Stored(Value Owner::*member) : member(member) {}

    const Value& operator()(const Owner& owner) const { return owner.*member; }
    template <class Given>
    void operator()(Owner& owner, Given value) const {
        if constexpr (std::is_enum_v<Given>) requireMember(value);
        if constexpr (std::is_integral_v<Given> && !std::is_same_v<Given, bool> &&
                      std::is_integral_v<Value>) {
            owner.*member = narrowed<Value>(value);
        } else {
            owner.*member = static_cast<Value>(value);
        }
    }

    Value Owner::*member;
};

}  // namespace varnock
