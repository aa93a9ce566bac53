// The peak memory of a benchmark's process.
#pragma once

#include <sys/resource.h>

namespace varnock {

inline double peakMebibytes() {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    return static_cast<double>(usage.ru_maxrss) / 1024;
}

}  // namespace varnock
