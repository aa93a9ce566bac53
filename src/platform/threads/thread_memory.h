// Memory that a thread needs to survive a full memory.
#pragma once

namespace varnock {

// Allocates the calling thread's copy of the thread-local data of the platform library and of C++ exceptions.
void reservePlatformThreadMemory() noexcept;

// Also allocates the copy of the library or module that calls this, because each has thread-local data of its
// own. Must be called first on every thread that they start. Otherwise the system allocates a copy at its
// first use, such as the thread's first exception, and ends the process if memory is full then. Static, so
// that libraries don't share one function and its data.
static inline void reserveThreadMemory() noexcept {
    // Volatile, so that the compiler doesn't leave out the access.
    static thread_local const volatile bool ofCaller = false;
    static_cast<void>(ofCaller);
    reservePlatformThreadMemory();
}

}  // namespace varnock
