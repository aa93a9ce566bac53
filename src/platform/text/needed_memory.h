// Tells when ICU had too little memory.
#pragma once

#include <unicode/utypes.h>

#include <new>

namespace varnock {

// Texts would come out empty or wrong and, where they are kept, stay so for the life of the process. The next
// caller tries again.
inline void requireMemory(UErrorCode status) {
    if (status == U_MEMORY_ALLOCATION_ERROR) throw std::bad_alloc();
}

}  // namespace varnock
