// The frame around each call of a member by a host: how the call reaches the report, and how it ends.
//
// Hosts can call more than a thousand members, and at any time: from an event handler while the report is
// printed, with null pointers, or on an object that has been deleted from the report. None of this may crash
// the library. No exception may reach the host either, because it may be written in another language. The
// idea is that members are plain functions without such precautions. The build generates the code around them
// from the `*.interfaces` files. For example, a host writes `details.Height = 400`:
//
//     ISection::put_Height (400)        The host calls this function, or `Invoke` with its name.
//     ISectionFace::put_Height          The generated code opens a `Call` and finds the section (`selfOf`).
//     SectionMembers::Height            The member checks that the report may change now.
//     RDReportDefinition                It changes the section and notifies others (frame/changes.h).
//     Call::finish or Call::failure     The host gets S_OK, or an error code with a text.
//
// The host doesn't have a pointer to the section itself, but to its proxy, which exists as long as the host
// needs it (foundation/automation/object_proxy.h). Once the section is deleted, `selfOf` refuses the call
// with E_POINTER.
//
// What must always hold:
// - The host's variable for the result is cleared before the member runs. After a failure, it has no old
//   value that the host could take for the result.
// - A member refuses by throwing (frame/outcome.h), and the frame converts this to an error code.
// - The called proxy and its document exist until the call ends, even if an event handler releases them. The
//   section may not: a host that is notified may delete it.
//
// docs/interfaces.md says how to write members.
#pragma once

#include "automation/frame/arguments.h"
#include "automation/frame/results.h"
#include "foundation/errors/error_chain.h"

namespace varnock::frame {

// The scope of one call by a host. Creates the thread's `CZThreadContext` if it has none, sets earlier errors
// aside, and keeps the object alive until the end, even if event handlers release it.
class Call {
public:
    Call(CCmdTarget& object, const IID& calledInterface) noexcept;
    ~Call();
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    // Runs a member without a result for the host: it returns nothing, an Outcome, an ErrorNumber or an
    // HRESULT.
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
    // Returns the result code for the current exception, and sets its error information.
    HRESULT failure() const noexcept;

private:
    HRESULT report(Outcome outcome) const noexcept;

    CCmdTarget& object_;
    const IID& interface_;
    // The thread's last error before this call, restored after it: the caller may be an event handler in the
    // middle of an operation.
    CZErrorInfoPtr outerError_;
};

// Resets the host's variable. Returns false if `out` is null.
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

// The first argument of a member. It converts to a reference or a pointer, as the member's parameter
// requires.
template <class Object>
struct PlainSelf {
    operator Object&() const noexcept { return object; }
    operator Object*() const noexcept { return &object; }

    Object& object;
};

// The first argument of a member of an object that represents another one, its `subject`. References refuse
// with E_POINTER once the subject is deleted.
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
