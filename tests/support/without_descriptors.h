// A moment in which the process can open no file.
#pragma once

#include <sys/resource.h>

namespace varnock {

class WithoutDescriptors {
public:
    WithoutDescriptors() {
        ::getrlimit(RLIMIT_NOFILE, &former_);
        const rlimit none{0, former_.rlim_max};
        ::setrlimit(RLIMIT_NOFILE, &none);
    }
    ~WithoutDescriptors() { ::setrlimit(RLIMIT_NOFILE, &former_); }
    WithoutDescriptors(const WithoutDescriptors&) = delete;
    WithoutDescriptors& operator=(const WithoutDescriptors&) = delete;

private:
    rlimit former_;
};

}  // namespace varnock
