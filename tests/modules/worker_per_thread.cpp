#include "worker.cpp"

#include <atomic>

extern "C" {
#pragma GCC visibility push(default)

// How often threads began and ended their use.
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
