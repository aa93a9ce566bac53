// Tells when memory was short while a locale's texts were read.
#pragma once

#include <unicode/utypes.h>

#include <new>

namespace varnock {

// A locale's texts are kept for the life of the process, so none are made while memory is short: the next
// caller tries again.
inline void requireMemory(UErrorCode status) {
    if (status == U_MEMORY_ALLOCATION_ERROR) throw std::bad_alloc();
}

}  // namespace varnock
