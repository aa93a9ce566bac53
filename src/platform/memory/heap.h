// Allocation of strings and class-library objects. Other code uses the language's own `new`.
#pragma once

#include <cstddef>

namespace varnock {

// Throws std::bad_alloc when memory is exhausted.
void* heapAllocate(std::size_t size);
void heapFree(void* block) noexcept;

}  // namespace varnock
