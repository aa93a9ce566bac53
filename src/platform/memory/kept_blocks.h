// Memory of the large tables and buffers that every report needs anew. The C library gives it back to the
// kernel when a report's threads end, and then the next report waits for the kernel to clear other pages.
#pragma once

#include <cstddef>
#include <vector>

namespace varnock {

// As operator new and delete, but a process keeps some blocks of each size for the next who asks, on
// whichever thread. `size` is that of the call which took the block.
void* takeKeptBlock(std::size_t size);
void returnKeptBlock(void* block, std::size_t size) noexcept;

template <class T>
struct KeptBlocks {
    using value_type = T;

    KeptBlocks() = default;
    template <class Other>
    KeptBlocks(const KeptBlocks<Other>&) noexcept {}

    T* allocate(std::size_t count) { return static_cast<T*>(takeKeptBlock(count * sizeof(T))); }
    void deallocate(T* block, std::size_t count) noexcept { returnKeptBlock(block, count * sizeof(T)); }
    // Buffers are written before they are read, so numbers and bytes aren't cleared first.
    template <class Element>
    void construct(Element* place) {
        ::new (static_cast<void*>(place)) Element;
    }
    friend bool operator==(KeptBlocks, KeptBlocks) noexcept { return true; }
};

template <class T>
using KeptVector = std::vector<T, KeptBlocks<T>>;

}  // namespace varnock
