// How a member ends. A member that fails throws an outcome with `refuse`, `require` or `check`. The frame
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
    // An error of the engine. Hosts get the code and text of its innermost cause that has a message.
    // `errors::none` is success.
    constexpr Outcome(ErrorNumber error) noexcept : Outcome(Kind::engineError, error) {}
    // An error that the member itself has found, described by the message with this number.
    static constexpr Outcome message(ErrorNumber id) noexcept { return {Kind::message, id}; }
    // An error of the engine. Hosts get the code of its innermost cause, even if that cause has no message.
    static constexpr Outcome rootCause(ErrorNumber error) noexcept { return {Kind::rootCause, error}; }

    constexpr bool isFailure() const noexcept {
        return kind_ == Kind::plain ? failed(number_) : number_ != 0;
    }
    // Returns the result code for the host, and sets the error information.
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
// Refuses if the outcome, such as an ErrorNumber or an HRESULT, is a failure.
inline void check(Outcome outcome) {
    if (outcome.isFailure()) refuse(outcome);
}
template <class T>
T& existing(T* object, Outcome failure = E_POINTER) {
    require(object != nullptr, failure);
    return *object;
}

// Refuses with E_ACCESSDENIED in the middle of an operation, for example if a host is notified of its
// changes.
void requireNoOperation(const RDReportDocument& document);
// Refuses with E_ACCESSDENIED while a job runs the report or an operation is in progress.
void requireNoJob(const RDReportDocument& document);
// Refuses with E_ACCESSDENIED. The error's text says what to do instead, which depends on whether an event of
// the job or another thread has called.
[[noreturn]] void refuseDuringJob();

// A result that is returned with a success code other than S_OK.
template <class Value>
struct Qualified {
    Value value;
    HRESULT result;
};

}  // namespace varnock
