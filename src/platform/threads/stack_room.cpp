#include "platform/threads/stack_room.h"

#include <pthread.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace varnock {

namespace {

struct ThreadStack {
    std::uintptr_t lowest = 0;
    // The space that must stay free for a few more calls and for reporting the error.
    std::size_t reserve = 0;
};

ThreadStack findStack() noexcept {
    constexpr std::size_t defaultReserve = 256 * 1024;
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return {};
    void* lowest = nullptr;
    std::size_t size = 0;
    const bool isKnown = pthread_attr_getstack(&attributes, &lowest, &size) == 0;
    pthread_attr_destroy(&attributes);
    if (!isKnown) return {};
    return {reinterpret_cast<std::uintptr_t>(lowest), std::min(defaultReserve, size / 2)};
}

}  // namespace

bool hasStackRoom() noexcept {
    thread_local const ThreadStack stack = findStack();
    // Checks only the thread's own stack. The result is true on any other stack, so a host that runs fibres
    // must check their stacks itself.
    return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) - stack.lowest > stack.reserve;
}

}  // namespace varnock
