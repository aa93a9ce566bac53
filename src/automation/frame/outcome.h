// How a member ends. One that can't go on throws its outcome with `refuse`, `require` or `check`; the frame
// around the member catches it, so that it never reaches the engine or a host.
#pragma once

#include "foundation/errors/error_number.h"
#include "platform/base/results.h"

namespace varnock {

class RDReportDocument;

class [[nodiscard]] Outcome {
public:
    // A plain code, without error information.
    constexpr Outcome(HRESULT result = S_OK) noexcept : number_(result) {}
    // An error of the engine, told by its innermost cause that has a message; none is success.
    constexpr Outcome(ErrorNumber error) noexcept : Outcome(Kind::engineError, error) {}
    // What the member found out itself, told by the message of that number.
    static constexpr Outcome message(ErrorNumber id) noexcept { return {Kind::message, id}; }
    // An error of the engine, told by its innermost cause.
    static constexpr Outcome rootCause(ErrorNumber error) noexcept { return {Kind::rootCause, error}; }

    constexpr bool isFailure() const noexcept {
        return kind_ == Kind::plain ? failed(number_) : number_ != 0;
    }
    // What the host gets, with the error information that goes with it.
    HRESULT report(const IID& calledInterface) const noexcept;

private:
    enum class Kind : BYTE { plain, engineError, message, rootCause };
    constexpr Outcome(Kind kind, ErrorNumber error) noexcept : number_(error.value()), kind_(kind) {}

    LONG number_;
    Kind kind_ = Kind::plain;
};

[[noreturn]] void refuse(Outcome failure);

inline void require(bool condition, Outcome failure = E_INVALIDARG) {
    if (!condition) refuse(failure);
}
// Takes an ErrorNumber or an HRESULT.
inline void check(Outcome outcome) {
    if (outcome.isFailure()) refuse(outcome);
}
template <class T>
T& existing(T* object, Outcome failure = E_POINTER) {
    require(object != nullptr, failure);
    return *object;
}

// E_ACCESSDENIED for whoever hears of a change in the middle of an operation.
void requireNoOperation(const RDReportDocument& document);
// E_ACCESSDENIED while a job runs the report or an operation goes on.
void requireNoJob(const RDReportDocument& document);
// The advice tells an event of the job from another thread.
[[noreturn]] void refuseDuringJob();

// A result that goes to the host with another success code than S_OK.
template <class Value>
struct Qualified {
    Value value;
    HRESULT result;
};

}  // namespace varnock
