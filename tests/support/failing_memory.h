// Lets an allocation of this program's own `new` fail. For one file of a test program, as it replaces the
// operators.
#pragma once

#include <atomic>
#include <cstdlib>
#include <new>

namespace varnock {

// Until one fails; below 1 none does.
inline std::atomic<int> allocationsLeft = 0;
// On this thread none fails.
inline thread_local bool isSparedThread = false;

inline void* allocateOrFail(std::size_t size) noexcept {
    const bool fails = allocationsLeft > 0 && !isSparedThread && --allocationsLeft == 0;
    return fails ? nullptr : std::malloc(size ? size : 1);
}

inline void* allocateOrThrow(std::size_t size) {
    if (void* block = allocateOrFail(size)) return block;
    throw std::bad_alloc();
}

}  // namespace varnock

// All of one kind: the sanitizers hold them against each other.
void* operator new(std::size_t size) {
    return varnock::allocateOrThrow(size);
}
void* operator new[](std::size_t size) {
    return varnock::allocateOrThrow(size);
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return varnock::allocateOrFail(size);
}
void* operator new[](std::size_t size, const std::nothrow_t&) noexcept {
    return varnock::allocateOrFail(size);
}
void operator delete(void* block) noexcept {
    std::free(block);
}
void operator delete[](void* block) noexcept {
    std::free(block);
}
void operator delete(void* block, std::size_t) noexcept {
    std::free(block);
}
void operator delete[](void* block, std::size_t) noexcept {
    std::free(block);
}
