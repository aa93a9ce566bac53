// Linked into libraries that must never destroy their static objects: while the process ends, threads of the
// host may still run reports, and destructors of the host's own objects may wait for them.
extern "C" __attribute__((visibility("hidden"), used)) int __cxa_atexit(void (*)(void*), void*, void*) {
    return 0;
}
