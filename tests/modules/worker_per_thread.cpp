#include "worker.cpp"

#include <atomic>

extern "C" {
#pragma GCC visibility push(default)

// How many threads have begun and ended their use of this module.
std::atomic<int> testBegun{0};
std::atomic<int> testEnded{0};

int IsThreadSafe() {
    return 1;
}
int InitPerThread() {
    return ++testBegun;
}
int UninitPerThread() {
    return ++testEnded;
}

#pragma GCC visibility pop
}
