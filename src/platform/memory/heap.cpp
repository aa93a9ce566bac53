#include "platform/memory/heap.h"

#include <cstdlib>
#include <new>

namespace varnock {

void* heapAllocate(std::size_t size) {
    if (void* block = std::malloc(size ? size : 1)) return block;
    throw std::bad_alloc();
}

void heapFree(void* block) noexcept {
    std::free(block);
}

}  // namespace varnock
