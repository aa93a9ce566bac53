// The engine's state for each thread.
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

    // Returns a copy, because two threads may use this context at once: a module that works on the server
    // thread records its errors in the caller's context.
    CZErrorInfoPtr lastError() const;
    // Replaces the last error, and returns the previous one in `error`.
    void exchangeLastError(CZErrorInfoPtr& error);
    // 1024 means the user's default.
    LCID locale = 1024;

    // Returns the only `T` of the thread. It is created on first use and deleted with the context, the newest
    // first.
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
// Makes the calling thread use the context until another one is set or the thread ends.
bool setAppThreadContext(CZThreadContext* context);

// Gives the calling thread the context or, if null, a new one. A thread that already has a context keeps it,
// and only its last error is cleared.
bool initPerThread(CZThreadContext* context = nullptr);
bool uninitPerThread();

// Sets the per-thread mode, for hosts that use the library from several threads: shared data is locked, and
// threads without a context have no last error. By default, these threads share one last error.
void setPerThreadMode(bool on) noexcept;
bool isPerThreadMode() noexcept;

}  // namespace varnock
