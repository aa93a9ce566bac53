// A heap module that allocates memory with the library's own function while it is being loaded.
#include "platform/memory/heap.h"

#include "heap.cpp"

static void* const early = varnock::heapAllocate(8);

__attribute__((destructor)) static void freeEarly() {
    varnock::heapFree(early);
}
