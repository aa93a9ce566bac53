#include "foundation/threads/thread_context.h"

namespace varnock {

namespace {

std::atomic<bool> perThreadMode{false};

// A plain pointer, since threads may still run or end while the process ends.
thread_local CZThreadContext* threadContext = nullptr;

struct ThreadEnd {
    ~ThreadEnd() { setAppThreadContext(nullptr); }
    void watch() const noexcept {}
};
thread_local const ThreadEnd threadEnd;

}  // namespace

CZThreadContext::~CZThreadContext() {
    while (!helpers_.empty()) helpers_.pop_back();
}

CZErrorInfoPtr CZThreadContext::lastError() const {
    const std::lock_guard hold(lock_);
    return lastError_;
}

void CZThreadContext::exchangeLastError(CZErrorInfoPtr& error) {
    const std::lock_guard hold(lock_);
    lastError_.swap(error);
}

void CZThreadContext::addRef() noexcept {
    ++count_;
}

void CZThreadContext::release() noexcept {
    if (--count_ == 0) delete this;
}

CZThreadContext* getAppThreadContext() noexcept {
    return threadContext;
}

bool setAppThreadContext(CZThreadContext* context) {
    if (context) {
        threadEnd.watch();
        context->addRef();
    }
    // Replaces the context before releasing the old one, whose destructor may ask for the thread's context.
    if (CZThreadContext* old = std::exchange(threadContext, context)) old->release();
    return true;
}

bool initPerThread(CZThreadContext* context) {
    if (threadContext) {
        clearCurrentError();
        return true;
    }
    return guarded([&] { setAppThreadContext(context ? context : new CZThreadContext); }) == errors::none;
}

bool uninitPerThread() {
    return setAppThreadContext(nullptr);
}

void setPerThreadMode(bool on) noexcept {
    perThreadMode = on;
}

bool isPerThreadMode() noexcept {
    return perThreadMode;
}

}  // namespace varnock
