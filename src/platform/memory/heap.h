// Allocation of strings and class-library objects. Other code uses the language's own `new`.
#pragma once

#include <cstddef>

namespace varnock {

// An administrator may put a heap module, "qvheapalloc.dll", beside the host program or into the product's
// "CommonFiles" folder. It then serves these functions, and nothing else; the choice is made at the first
// allocation and holds for the life of the process.

// Throws std::bad_alloc when memory is exhausted.
void* heapAllocate(std::size_t size);
void heapFree(void* block) noexcept;

}  // namespace varnock
