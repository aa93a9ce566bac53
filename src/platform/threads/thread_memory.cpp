#include "platform/threads/thread_memory.h"

#include <exception>

namespace varnock {

namespace {

// Volatile, so that the compiler doesn't leave out the access.
thread_local volatile bool hasMemory = false;

}  // namespace

void reservePlatformThreadMemory() noexcept {
    hasMemory = true;
    static_cast<void>(std::current_exception());
}

}  // namespace varnock
