#include "platform/memory/kept_blocks.h"

#include <sys/mman.h>

#include <atomic>
#include <bit>
#include <memory>
#include <new>
#include <span>

namespace varnock {

namespace {

// Sizes of kept blocks are powers of two. At most `maxKeptBytes` are kept for each size.
constexpr std::size_t minBlockSize = 16 << 10;
#ifdef VARNOCK_SANITIZED  // lets the sanitizer detect access beyond a block's end or after its release
constexpr std::size_t maxBlockSize = 0;
#else
constexpr std::size_t maxBlockSize = 1 << 20;
#endif
constexpr std::size_t maxKeptBytes = 2 << 20;

// Uses no lock, because a lock held by another thread would stay locked in a child of `fork`.
constinit std::atomic<void*> keptBlocks[2 * maxKeptBytes / minBlockSize];

constexpr std::size_t roundedSize(std::size_t size) noexcept {
    return size < minBlockSize || size > maxBlockSize ? size : std::bit_ceil(size);
}

// Pages of this size spare the processor many lookups in the kernel's page tables for a large block.
constexpr std::size_t hugePage = 2 << 20;

void* newBlock(std::size_t size) {
    void* block = ::operator new(size);
    // Uses huge pages only where they fit inside the block, because aligning blocks to them would leave
    // unusable gaps between blocks.
    void* pages = block;
    if (std::align(hugePage, hugePage, pages, size))
        ::madvise(pages, size / hugePage * hugePage, MADV_HUGEPAGE);
    return block;
}

// Returns the entries of `keptBlocks` for this size: half as many as for the next smaller one, and none if
// blocks of this size aren't kept.
std::span<std::atomic<void*>> placesFor(std::size_t roundedSize) noexcept {
    if (roundedSize < minBlockSize || roundedSize > maxBlockSize) return {};
    const std::size_t count = maxKeptBytes / roundedSize;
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
