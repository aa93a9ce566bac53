#include "platform/threads/thread_memory.h"

#include <link.h>

#include <cstddef>

// Declared here, because no header of the system has this function, which compilers call to find thread-local
// data. `place` is the number of a library and an offset in its data.
extern "C" void* __tls_get_addr(const std::size_t (*place)[2]);

namespace varnock {

void reserveThreadMemory() noexcept {
    const auto reserve = [](dl_phdr_info* library, std::size_t, void*) {
        const std::size_t start[2] = {library->dlpi_tls_modid, 0};
        if (library->dlpi_tls_modid != 0) __tls_get_addr(&start);
        return 0;
    };
    dl_iterate_phdr(reserve, nullptr);
}

}  // namespace varnock
