// A moment in which the process can open no file.
#pragma once

#include <sys/resource.h>
#include <unistd.h>

namespace varnock {

class WithoutDescriptors {
public:
    // The sanitizers look at objects through a pipe, and take those for broken when they can't open one.
#ifdef VARNOCK_SANITIZED
    static constexpr bool misleadsSanitizers = true;
#else
    static constexpr bool misleadsSanitizers = false;
#endif

    // It may still have so many more at once.
    explicit WithoutDescriptors(rlim_t spare = 0) {
        ::getrlimit(RLIMIT_NOFILE, &former_);
        const int next = ::dup(0);
        ::close(next);
        const rlimit none{spare == 0 ? 0 : next + spare, former_.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &none);
    }
    ~WithoutDescriptors() {
        ::setrlimit(RLIMIT_NOFILE, &former_);
    }
    WithoutDescriptors(const WithoutDescriptors&) = delete;
    WithoutDescriptors& operator=(const WithoutDescriptors&) = delete;

private:
    rlimit former_;
};

}  // namespace varnock
