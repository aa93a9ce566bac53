#include "platform/memory/heap.h"

#include <dlfcn.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <new>

#include "platform/settings/registry.h"

namespace varnock {

namespace {

using Allocate = void*(std::size_t);
using Free = int(void*);

void* startThenAllocate(std::size_t size);
int freeOnProcessHeap(void* block) {
    std::free(block);
    return 1;
}

constinit std::atomic<Allocate*> allocateEntry{&startThenAllocate};
constinit std::atomic<Free*> freeEntry{&freeOnProcessHeap};

struct HeapModule {
    void* handle = nullptr;
    Allocate* allocate = nullptr;
    Free* free = nullptr;
};

// Must not call `heapAllocate`, because the heap is still being chosen.
HeapModule loadHeapModule(const std::filesystem::path& folder) {
    if (!folder.is_absolute()) return {};
    void* module = ::dlopen((folder / "qvheapalloc.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!module) return {};
    const char* const names[]{"qvHeapAlloc", "qvHeapFree", "qvHeapRealloc", "qvHeapActualSize",
                              "qvHeapExpand"};
    if (std::any_of(std::begin(names), std::end(names),
                    [module](const char* name) { return ::dlsym(module, name) == nullptr; })) {
        ::dlclose(module);
        return {};
    }
    return {module, reinterpret_cast<Allocate*>(::dlsym(module, names[0])),
            reinterpret_cast<Free*>(::dlsym(module, names[1]))};
}

HeapModule findHeapModule() {
    std::error_code error;
    const auto program = std::filesystem::read_symlink("/proc/self/exe", error);
    HeapModule found = loadHeapModule(program.parent_path());
    if (found.handle) return found;
    return loadHeapModule(registry::commonFilesFolder());
}

// Chooses the heap at the first allocation. All allocations call this function until then.
void* startThenAllocate(std::size_t size) {
    constinit static std::recursive_mutex lock;
    static bool isStarting = false;
    static bool isHeapInUse = false;

    const std::lock_guard hold(lock);
    if (Allocate* chosen = allocateEntry; chosen != &startThenAllocate) return chosen(size);
    if (isStarting) {
        // Loading the heap module has itself allocated memory. The module can't be used then, because it
        // couldn't free this block, which comes from the C library.
        isHeapInUse = true;
        return std::malloc(size);
    }
    isStarting = true;
    const HeapModule module = findHeapModule();
    if (module.handle && !isHeapInUse) {
        freeEntry = module.free;
        allocateEntry = module.allocate;
    } else {
        allocateEntry = &std::malloc;
        if (module.handle) ::dlclose(module.handle);
    }
    return allocateEntry.load()(size);
}

}  // namespace

void* heapAllocate(std::size_t size) {
    if (void* block = allocateEntry.load(std::memory_order_acquire)(size ? size : 1)) return block;
    throw std::bad_alloc();
}

void heapFree(void* block) noexcept {
    freeEntry.load(std::memory_order_relaxed)(block);
}

}  // namespace varnock
