// What the engine keeps for each thread, and what the threads without such a context share.
#pragma once

#include <memory>
#include <vector>

#include "foundation/errors/error_chain.h"
#include "platform/threads/sync.h"

namespace varnock {

class CZThreadContext {
public:
    CZThreadContext() = default;
    virtual ~CZThreadContext();
    CZThreadContext(const CZThreadContext&) = delete;
    CZThreadContext& operator=(const CZThreadContext&) = delete;

    // A copy, since two threads may use this context at once: a module that works for its thread on another
    // one records its errors here.
    CZErrorInfoPtr lastError() const;
    // The former error comes back in `error`.
    void exchangeLastError(CZErrorInfoPtr& error);
    // 1024 stands for the user's default.
    LCID locale = 1024;

    // The thread's one T: made on first use, destroyed with the context, the newest first.
    template <class T>
    T& owned(bool* created = nullptr);

    void addRef() noexcept;
    void release() noexcept;

private:
    struct Helper {
        const void* kind;
        std::unique_ptr<void, void (*)(void*)> object;
    };
    template <class T>
    static constexpr char kindOf = 0;

    mutable CCriticalSection lock_;
    CZErrorInfoPtr lastError_;
    std::atomic<LONG> count_{0};
    std::vector<Helper> helpers_;
};

template <class T>
T& CZThreadContext::owned(bool* created) {
    if (created) *created = false;
    const std::lock_guard hold(lock_);
    for (const Helper& helper : helpers_) {
        if (helper.kind == &kindOf<T>) return *static_cast<T*>(helper.object.get());
    }
    auto object = std::make_unique<T>();
    T& result = *object;
    helpers_.push_back({&kindOf<T>, {object.get(), [](void* made) { delete static_cast<T*>(made); }}});
    object.release();
    if (created) *created = true;
    return result;
}

// The calling thread's context, or none.
CZThreadContext* getAppThreadContext() noexcept;
// The thread shares the context until another one is set or the thread ends.
bool setAppThreadContext(CZThreadContext* context);

// Gives the calling thread a context, the given one or its own. A thread that has one keeps it and only
// loses its last error.
bool initPerThread(CZThreadContext* context = nullptr);
bool uninitPerThread();

// Off: threads without a context share one last error. On: they have none.
void setPerThreadMode(bool on) noexcept;
bool isPerThreadMode() noexcept;

}  // namespace varnock
