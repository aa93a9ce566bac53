// The last error of the calling thread, which is in its `CZThreadContext`. Threads without a context share
// one error or, after `setPerThreadMode(true)`, have none.
#include <mutex>

#include "foundation/errors/error_chain.h"
#include "foundation/threads/thread_context.h"

namespace varnock {

namespace {

struct SharedError {
    std::mutex lock;
    CZErrorInfoPtr error;
};

// Never destroyed: other threads may still fail while the process ends.
SharedError& sharedError() {
    static auto* shared = new SharedError;
    return *shared;
}

}  // namespace

CZErrorInfoPtr getCurrentError() {
    if (const CZThreadContext* context = getAppThreadContext()) return context->lastError();
    if (isPerThreadMode()) return {};
    SharedError& shared = sharedError();
    const std::lock_guard hold(shared.lock);
    return shared.error;
}

ErrorNumber setCurrentError(const CZErrorInfoPtr& error) {
    const ErrorNumber code = error ? error->code() : errors::none;
    // Receives the previous error below, so that its records are released at the end, when no lock is held.
    CZErrorInfoPtr old = error;
    if (CZThreadContext* context = getAppThreadContext()) {
        context->exchangeLastError(old);
    } else if (!isPerThreadMode()) {
        SharedError& shared = sharedError();
        const std::lock_guard hold(shared.lock);
        shared.error.swap(old);
    }
    return code;
}

void clearCurrentError() {
    setCurrentError({}).ignore();
}

}  // namespace varnock
