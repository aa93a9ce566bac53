// Makes one allocation fail, by replacing the operators `new` and `delete`. Include this in only one file of
// a test program.
#pragma once

#include <atomic>
#include <cstdlib>
#include <new>

namespace varnock {

// The number of the allocation that fails, counted down from now on. At 0 or below, none fails.
inline std::atomic<int> allocationsLeft = 0;
// Set this on a thread whose allocations must not fail.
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

// Replaces all forms of `new` and `delete`, because the sanitizers report blocks that are allocated with one
// kind of function and freed with another.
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
