// A heap module that itself needs the heap while it is loaded.
#include "platform/memory/heap.h"

#include "heap.cpp"

static void* const early = varnock::heapAllocate(8);

__attribute__((destructor)) static void freeEarly() {
    varnock::heapFree(early);
}
