// A scope in which the process can't open any file.
#pragma once

#include <sys/resource.h>

namespace varnock {

class WithoutDescriptors {
public:
    // Whether a sanitizer reports false errors in this scope: it checks objects by writing to a pipe, which
    // it can't open here.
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
