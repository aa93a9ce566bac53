// What a locale's texts need while they are read.
#pragma once

#include <unicode/utypes.h>

#include <new>

namespace varnock {

// They are kept for the life of the process, so none are made while memory is short: the next caller tries
// again.
inline void requireMemory(UErrorCode status) {
    if (status == U_MEMORY_ALLOCATION_ERROR) throw std::bad_alloc();
}

}  // namespace varnock
