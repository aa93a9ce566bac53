#include "worker.cpp"

extern "C" [[gnu::visibility("default")]] int IsThreadSafe() {
    return 1;
}
extern "C" [[gnu::visibility("default")]] int InitPerThread() {
    return 1;
}
