// Locks, events and time limits for threads. Counting semaphores come from the standard library.
#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>

#include "platform/base/types.h"

namespace varnock {

// None means no limit.
using TimeLimit = std::optional<std::chrono::milliseconds>;

// The end of a wait that starts now.
class Deadline {
public:
    explicit Deadline(TimeLimit limit) noexcept;
    bool passed() const noexcept;
    // Returns the remaining milliseconds for `poll`, or -1 if there is no limit.
    int remaining() const noexcept;

private:
    std::optional<std::chrono::steady_clock::time_point> end_;
};

// A lock that its holder can lock again.
class CCriticalSection {
public:
    void lock() { mutex_.lock(); }
    bool try_lock() { return mutex_.try_lock(); }
    void unlock() { mutex_.unlock(); }

private:
    std::recursive_mutex mutex_;
};

// An event that stays signalled until it is reset or, with `Reset::byWaiter`, until one waiting thread has
// taken it. The waiter sees everything that the signalling thread wrote before. An event has a file
// descriptor, so that one wait can cover events, messages and sockets.
class CEvent {
public:
    enum class Reset { byWaiter, manual };

    // Throws a CResourceException if the system has no descriptors left.
    explicit CEvent(Reset reset = Reset::byWaiter, bool signalled = false);
    ~CEvent();
    CEvent(const CEvent&) = delete;
    CEvent& operator=(const CEvent&) = delete;

    void set() noexcept;
    void reset() noexcept;
    // Waits until the event is signalled. Returns false if the time limit ends first.
    bool wait(TimeLimit limit = {}) noexcept;
    // Works like `wait`, but returns at once.
    bool take() noexcept;
    // Gives the event its own descriptor in a forked child, which otherwise shares the parent's.
    void renew(bool signalled) noexcept;
    int descriptor() const noexcept { return descriptor_; }

private:
    int descriptor_;
    Reset reset_;
    // Orders memory between threads, because C++ doesn't guarantee this for the descriptor alone.
    std::atomic<DWORD> signals_{0};
};

// Returns the system's id of the calling thread. Ids of ended threads are used again.
DWORD currentThreadId() noexcept;

}  // namespace varnock
