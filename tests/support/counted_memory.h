// Counts the allocations of any kind that a thread makes. For one file of a test program, as it replaces the
// functions that allocate.
#pragma once

#include <cstdlib>

namespace varnock {

// Those since it was made. One at a time.
class AllocationCount {
public:
    AllocationCount() noexcept { current() = this; }
    ~AllocationCount() { current() = nullptr; }
    AllocationCount(const AllocationCount&) = delete;
    AllocationCount& operator=(const AllocationCount&) = delete;

    int get() const noexcept { return count_; }
    static void note() noexcept {
        if (current()) ++current()->count_;
    }

private:
    static AllocationCount*& current() noexcept {
        static thread_local AllocationCount* count = nullptr;
        return count;
    }

    int count_ = 0;
};

}  // namespace varnock

extern "C" {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
// The sanitizers have functions of their own, which call this one.
void __sanitizer_malloc_hook(const volatile void*, std::size_t) {
    varnock::AllocationCount::note();
}
#else
void* __libc_malloc(std::size_t size);
void* __libc_calloc(std::size_t count, std::size_t size);
void* __libc_realloc(void* block, std::size_t size);

void* malloc(std::size_t size) noexcept {
    varnock::AllocationCount::note();
    return __libc_malloc(size);
}
void* calloc(std::size_t count, std::size_t size) noexcept {
    varnock::AllocationCount::note();
    return __libc_calloc(count, size);
}
void* realloc(void* block, std::size_t size) noexcept {
    varnock::AllocationCount::note();
    return __libc_realloc(block, size);
}
#endif
}
