#include "platform/memory/kept_blocks.h"

#include <sys/mman.h>

#include <atomic>
#include <bit>
#include <memory>
#include <new>
#include <span>

namespace varnock {

namespace {

// Sizes of kept blocks are powers of two. Of each size, `mostKeptBytes` are kept at most.
constexpr std::size_t smallestSize = 16 << 10;
#ifdef VARNOCK_SANITIZED  // the sanitizer must see who goes beyond a block's end, or uses one that has ended
constexpr std::size_t largestSize = 0;
#else
constexpr std::size_t largestSize = 1 << 20;
#endif
constexpr std::size_t mostKeptBytes = 2 << 20;

// Without a lock: in a child of `fork`, one that another thread held would stay locked.
constinit std::atomic<void*> keptBlocks[2 * mostKeptBytes / smallestSize];

constexpr std::size_t roundedSize(std::size_t size) noexcept {
    return size < smallestSize || size > largestSize ? size : std::bit_ceil(size);
}

// In pages of this size, the processor finds more of a great block without looking into the kernel's tables.
constexpr std::size_t hugePage = 2 << 20;

void* newBlock(std::size_t size) {
    void* block = ::operator new(size);
    // Blocks don't begin at such a page: that would leave gaps between them, which nobody could use.
    void* pages = block;
    if (std::align(hugePage, hugePage, pages, size))
        ::madvise(pages, size / hugePage * hugePage, MADV_HUGEPAGE);
    return block;
}

// Each size has half as many places as the next smaller one; sizes that aren't kept have none.
std::span<std::atomic<void*>> placesFor(std::size_t roundedSize) noexcept {
    if (roundedSize < smallestSize || roundedSize > largestSize) return {};
    const std::size_t count = mostKeptBytes / roundedSize;
    return std::span(keptBlocks).subspan(std::size(keptBlocks) - 2 * count, count);
}

}  // namespace

void* takeKeptBlock(std::size_t size) {
    size = roundedSize(size);
    for (std::atomic<void*>& place : placesFor(size)) {
        if (!place.load(std::memory_order_relaxed)) continue;
        if (void* block = place.exchange(nullptr, std::memory_order_acquire)) return block;
    }
    return newBlock(size);
}

void returnKeptBlock(void* block, std::size_t size) noexcept {
    for (std::atomic<void*>& place : placesFor(roundedSize(size))) {
        void* none = place.load(std::memory_order_relaxed);
        if (!none && place.compare_exchange_strong(none, block, std::memory_order_release)) return;
    }
    ::operator delete(block);
}

}  // namespace varnock
