// Blocks of bytes in which pictures and other data travel between subsystems, modules and hosts.
#pragma once

#include <cstddef>
#include <span>

#include "platform/memory/handle_table.h"

namespace varnock {

// A block's size is exactly what was asked for. Its bytes stay where they are until it is resized.
class GlobalBlock final : public HandleObject {
public:
    static constexpr HandleKind kind = HandleKind::memoryBlock;

    // Filled with zeros; none when memory is exhausted.
    static CountedPtr<GlobalBlock> allocate(std::size_t size) noexcept;
    static CountedPtr<GlobalBlock> copyOf(std::span<const BYTE> bytes) noexcept;

    BYTE* data() noexcept { return bytes_; }
    const BYTE* data() const noexcept { return bytes_; }
    std::size_t size() const noexcept { return size_; }
    std::span<BYTE> bytes() noexcept { return {bytes_, size_}; }
    std::span<const BYTE> bytes() const noexcept { return {bytes_, size_}; }

    // Keeps the bytes as far as they fit and fills the rest with zeros. False, with the block as it was, when
    // memory is exhausted.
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
