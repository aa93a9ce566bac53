// Locks that are only taken when hosts use the library from several threads.
#pragma once

#include "platform/threads/sync.h"

namespace varnock {

// Whether locks are taken: in the per-thread mode (`setPerThreadMode`), and if there is no application
// object.
bool locksAreOn() noexcept;

class CZConditionalLock {
public:
    explicit CZConditionalLock(CCriticalSection& section, bool lockNow = true)
        : section_(section), enabled_(locksAreOn()) {
        if (lockNow) lock();
    }
    ~CZConditionalLock() { unlock(); }
    CZConditionalLock(const CZConditionalLock&) = delete;
    CZConditionalLock& operator=(const CZConditionalLock&) = delete;

    void lock() {
        if (!enabled_ || held_) return;
        section_.lock();
        held_ = true;
    }
    void unlock() {
        if (held_) section_.unlock();
        held_ = false;
    }

private:
    CCriticalSection& section_;
    bool enabled_;
    bool held_ = false;
};

}  // namespace varnock
