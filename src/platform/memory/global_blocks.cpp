#include "platform/memory/global_blocks.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

namespace varnock {

GlobalBlockPtr GlobalBlock::allocate(std::size_t size) noexcept {
    GlobalBlockPtr block(new (std::nothrow) GlobalBlock);
    if (!block) return {};
    // Uses `calloc`, which doesn't touch the pages of large blocks until they are used.
    block->bytes_ = static_cast<BYTE*>(std::calloc(std::max<std::size_t>(size, 1), 1));
    if (!block->bytes_) return {};
    block->size_ = block->capacity_ = size;
    return block;
}

GlobalBlockPtr GlobalBlock::copyOf(std::span<const BYTE> bytes) noexcept {
    GlobalBlockPtr block = allocate(bytes.size());
    if (block) std::copy(bytes.begin(), bytes.end(), block->bytes_);
    return block;
}

bool GlobalBlock::resize(std::size_t size) noexcept {
    if (size > capacity_) {
        // Grows the capacity by half, so that a file written to the block in small steps takes linear time.
        const std::size_t capacity = std::max(size, capacity_ + capacity_ / 2);
        void* bytes = std::realloc(bytes_, capacity);
        if (!bytes) return false;
        bytes_ = static_cast<BYTE*>(bytes);
        capacity_ = capacity;
    }
    if (size > size_) std::memset(bytes_ + size_, 0, size - size_);
    size_ = size;
    return true;
}

GlobalBlock::~GlobalBlock() {
    std::free(bytes_);
}

}  // namespace varnock
