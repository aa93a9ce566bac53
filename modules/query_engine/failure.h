// Failures of the query engine. Inside the module they are exceptions; callers outside get a result and the
// thread's error object.
#pragma once

#include <type_traits>

#include "database/engine/engine_results.h"

namespace varnock::engine {

struct Failure {
    HRESULT result;
    // What is wrong, and what the user can do about it. Never contains a password.
    CString reason;
};

[[noreturn]] inline void fail(CString reason, HRESULT result = engine_result::databaseFailed) {
    throw Failure{result, std::move(reason)};
}
inline CString inQuotes(TextView text) {
    return CString(u"\"") + text + u"\"";
}

// Returns the result for the exception being handled, and stores its reason in the thread's error object.
HRESULT resultOfCurrentException() noexcept;

// Runs an operation that returns a result or nothing, and converts its exceptions to results.
template <class Operation>
HRESULT answering(Operation&& operation) noexcept {
    try {
        if constexpr (std::is_void_v<decltype(operation())>) {
            operation();
            return S_OK;
        } else {
            return operation();
        }
    } catch (...) {
        return resultOfCurrentException();
    }
}

}  // namespace varnock::engine
