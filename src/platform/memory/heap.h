// Allocation of strings and of objects derived from CObject. Other code uses the language's own `new`.
#pragma once

#include <cstddef>

namespace varnock {

// An administrator can replace the heap: these functions use the heap module "qvheapalloc.so" if it is in the
// folder of the host program or in the product's "CommonFiles" folder. The heap is chosen at the first
// allocation and doesn't change while the process runs.

// Throws std::bad_alloc when memory is exhausted.
void* heapAllocate(std::size_t size);
void heapFree(void* block) noexcept;

}  // namespace varnock
