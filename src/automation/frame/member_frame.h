// What stands around every member that a host calls. The generated faces use it; docs/interfaces.md tells how
// members are written.
#pragma once

#include "automation/frame/arguments.h"
#include "automation/frame/results.h"
#include "foundation/errors/error_chain.h"

namespace varnock::frame {

// One call of a host. The thread gets its context and starts without errors, and the object lives to the end,
// whatever the handlers of events release meanwhile.
class Call {
public:
    Call(CCmdTarget& object, const IID& calledInterface) noexcept;
    ~Call();
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    // Runs a member without a result: it answers nothing, an Outcome, an ErrorNumber or an HRESULT.
    template <class Member>
    HRESULT finish(Member&& member) const {
        using Answer = decltype(member());
        if constexpr (std::is_void_v<Answer> || std::is_same_v<Answer, NoResult>) {
            member();
            return S_OK;
        } else {
            static_assert(!std::is_same_v<Answer, bool>);
            return report(member());
        }
    }
    // What the host gets for the exception that is being handled.
    HRESULT failure() const noexcept;

private:
    HRESULT report(Outcome outcome) const noexcept;

    CCmdTarget& object_;
    const IID& interface_;
    // The last error of the operation in whose event the host calls.
    CZErrorInfoPtr outerError_;
};

// False without a variable.
template <class T>
bool clear(T* out) noexcept {
    if (out) *out = T{};
    return out != nullptr;
}
// Unlike `clear(a) && clear(b)`, `allOf(clear(a), clear(b))` clears every variable.
template <class... Tests>
bool allOf(Tests... tests) noexcept {
    return (tests && ...);
}
HRESULT missingPointer() noexcept;

// A member's first argument: it becomes what the member asks for.
template <class Object>
struct PlainSelf {
    operator Object&() const noexcept { return object; }
    operator Object*() const noexcept { return &object; }

    Object& object;
};

// A member's first argument, for an object that stands for another, its `subject`. References answer
// E_POINTER once that is gone.
template <class Object, class Subject>
struct SelfWithSubject {
    operator Subject&() const { return existing(object.subject()); }
    operator Object&() const {
        existing(object.subject());
        return object;
    }
    operator Object*() const noexcept { return &object; }

    Object& object;
};

template <class Object, class Face>
auto selfOf(Face& face) noexcept {
    auto& object = static_cast<Object&>(face);
    if constexpr (requires { object.subject(); }) {
        return SelfWithSubject<Object, std::remove_pointer_t<decltype(object.subject())>>{object};
    } else {
        return PlainSelf<Object>{object};
    }
}

}  // namespace varnock::frame
