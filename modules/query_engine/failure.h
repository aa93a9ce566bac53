// Inside the engine a failure is an exception; at its border it becomes a result and the thread's error
// object.
#pragma once

#include <type_traits>

#include "database/engine/engine_results.h"

namespace varnock::engine {

struct Failure {
    HRESULT result;
    // For the user: what is wrong, and what to do about it. Never holds a password.
    CString reason;
};

[[noreturn]] inline void fail(CString reason, HRESULT result = engine_result::databaseFailed) {
    throw Failure{result, std::move(reason)};
}
inline CString inQuotes(TextView text) {
    return CString(u"\"") + text + u"\"";
}

// Of the exception now being handled.
HRESULT resultOfCurrentException() noexcept;

// The operation answers a result or nothing.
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
