// Calls back whoever calls it, on the thread on which it runs.
extern "C" [[gnu::visibility("default")]] int Work(int (*function)(void*), void* argument) {
    return function(argument);
}
