// Detection of ICU errors that are caused by too little memory.
#pragma once

#include <unicode/utypes.h>

#include <new>

namespace varnock {

// Throws if memory ran out, because texts would otherwise be empty or wrong, and cached ones would stay so
// until the process ends. The next caller tries again.
inline void requireMemory(UErrorCode status) {
    if (status == U_MEMORY_ALLOCATION_ERROR) throw std::bad_alloc();
}

}  // namespace varnock
