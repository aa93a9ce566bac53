// Counts the memory allocations of a thread, by replacing malloc and its relatives. Include this in only one
// file of a test program.
#pragma once

#include <cstdlib>

namespace varnock {

// Counts the allocations of this thread since the object was made. Only one object may exist at a time.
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
// The sanitizers have their own malloc, which calls this hook.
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
