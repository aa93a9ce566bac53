// A module that calls the given function on the thread on which it is called itself.
extern "C" [[gnu::visibility("default")]] int Work(int (*function)(void*), void* argument) {
    return function(argument);
}
