#include "platform/threads/stack_room.h"

#include <pthread.h>

#include <cstddef>
#include <cstdint>

namespace varnock {

namespace {

// What reporting the error, returning and a few calls in between may need.
constexpr std::size_t reserve = 256 * 1024;

// The lowest address that the thread may come to; 0 when the system doesn't tell.
std::uintptr_t findLimit() noexcept {
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
    void* lowest = nullptr;
    std::size_t size = 0;
    const bool isKnown = pthread_attr_getstack(&attributes, &lowest, &size) == 0;
    pthread_attr_destroy(&attributes);
    return isKnown ? reinterpret_cast<std::uintptr_t>(lowest) + reserve : 0;
}

}  // namespace

bool hasStackRoom() noexcept {
    thread_local const std::uintptr_t limit = findLimit();
    return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) > limit;
}

}  // namespace varnock
