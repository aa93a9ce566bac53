// A heap module that counts its blocks.
#include <malloc.h>

#include <atomic>
#include <cstdlib>

extern "C" {

std::atomic<int> testBlocksInUse{0};

void* qvHeapAlloc(std::size_t size) {
    ++testBlocksInUse;
    return std::malloc(size);
}
int qvHeapFree(void* block) {
    if (block) --testBlocksInUse;
    std::free(block);
    return 1;
}
void* qvHeapRealloc(void* block, std::size_t size) {
    return std::realloc(block, size);
}
std::size_t qvHeapActualSize(void* block) {
    return ::malloc_usable_size(block);
}
void* qvHeapExpand(void*, std::size_t) {
    return nullptr;
}
}
