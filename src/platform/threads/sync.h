// What threads wait for and exclude each other with. Counting semaphores are the standard library's.
#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <optional>

#include "platform/base/types.h"

namespace varnock {

// No value: wait without limit.
using TimeLimit = std::optional<std::chrono::milliseconds>;

// When a wait that began now must end.
class Deadline {
public:
    explicit Deadline(TimeLimit limit) noexcept;
    bool passed() const noexcept;
    // In milliseconds, as `poll` takes it: -1 without a limit.
    int remaining() const noexcept;

private:
    std::optional<std::chrono::steady_clock::time_point> end_;
};

// A lock that its holder may take again.
class CCriticalSection {
public:
    void lock() { mutex_.lock(); }
    bool try_lock() { return mutex_.try_lock(); }
    void unlock() { mutex_.unlock(); }

private:
    std::recursive_mutex mutex_;
};

// Stays signalled until it is reset, or until one waiting thread has taken it. What a thread wrote before it
// signalled the event, the waiter sees. It has a descriptor of the system's, so that one wait covers events,
// messages and sockets.
class CEvent {
public:
    enum class Reset { byWaiter, manual };

    // Throws CResourceException when the system has no descriptor left.
    explicit CEvent(Reset reset = Reset::byWaiter, bool signalled = false);
    ~CEvent();
    CEvent(const CEvent&) = delete;
    CEvent& operator=(const CEvent&) = delete;

    void set() noexcept;
    void reset() noexcept;
    // True when the event was signalled in time.
    bool wait(TimeLimit limit = {}) noexcept;
    // As `wait` without waiting.
    bool take() noexcept;
    // Gives a forked child a descriptor of its own: until then it shares that of its parent.
    void renew(bool signalled) noexcept;
    int descriptor() const noexcept { return descriptor_; }

private:
    int descriptor_;
    Reset reset_;
    // Orders memory between the threads, which the descriptor alone doesn't promise in C++.
    std::atomic<DWORD> signals_{0};
};

// The system's number of the calling thread. Numbers of ended threads come back.
DWORD currentThreadId() noexcept;

}  // namespace varnock
