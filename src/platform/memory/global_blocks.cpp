#include "platform/memory/global_blocks.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

namespace varnock {

GlobalBlockPtr GlobalBlock::allocate(std::size_t size) noexcept {
    GlobalBlockPtr block(new (std::nothrow) GlobalBlock);
    if (!block) return {};
    // calloc leaves large blocks untouched until they are used.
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
        // A file that is written to a block grows it in small steps: half as much again keeps that linear.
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
