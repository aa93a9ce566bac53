// A heap module of an older version: one entry point is missing.
#include <cstdlib>

extern "C" {

void* qvHeapAlloc(std::size_t) {
    std::abort();
}
int qvHeapFree(void*) {
    std::abort();
}
void* qvHeapRealloc(void*, std::size_t) {
    std::abort();
}
std::size_t qvHeapActualSize(void*) {
    std::abort();
}
}
