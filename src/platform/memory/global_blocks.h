// Blocks of bytes that pass pictures and other data between subsystems, modules and hosts.
#pragma once

#include <cstddef>
#include <span>

#include "platform/memory/handle_table.h"

namespace varnock {

// A block of exactly the requested size. Its bytes don't move until it is resized.
class GlobalBlock final : public HandleObject {
public:
    static constexpr HandleKind kind = HandleKind::memoryBlock;

    // Returns a block of zeros, or none if memory is exhausted.
    static CountedPtr<GlobalBlock> allocate(std::size_t size) noexcept;
    static CountedPtr<GlobalBlock> copyOf(std::span<const BYTE> bytes) noexcept;

    BYTE* data() noexcept { return bytes_; }
    const BYTE* data() const noexcept { return bytes_; }
    std::size_t size() const noexcept { return size_; }
    std::span<BYTE> bytes() noexcept { return {bytes_, size_}; }
    std::span<const BYTE> bytes() const noexcept { return {bytes_, size_}; }

    // Keeps the bytes that fit and sets added bytes to zero. If memory is exhausted, returns false and leaves
    // the block unchanged.
    bool resize(std::size_t size) noexcept;

private:
    GlobalBlock() noexcept : HandleObject(kind) {}
    ~GlobalBlock() override;

    BYTE* bytes_ = nullptr;
    std::size_t size_ = 0;
    std::size_t capacity_ = 0;
};

using GlobalBlockPtr = CountedPtr<GlobalBlock>;

}  // namespace varnock
