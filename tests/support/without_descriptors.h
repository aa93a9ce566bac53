// A moment in which the process can open no file.
#pragma once

#include <sys/resource.h>

namespace varnock {

class WithoutDescriptors {
public:
    // The sanitizers look at objects through a pipe, and take those for broken when they can't open one.
#ifdef VARNOCK_SANITIZED
    static constexpr bool misleadsSanitizers = true;
#else
    static constexpr bool misleadsSanitizers = false;
#endif

    WithoutDescriptors() {
        ::getrlimit(RLIMIT_NOFILE, &former_);
        const rlimit none{0, former_.rlim_max};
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
