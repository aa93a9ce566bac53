#include "foundation/buffers/counted_buffer.h"

namespace varnock {

bool allocCountedBuffer(CountedBuffer& buffer, DWORD size) {
    freeCountedBuffer(buffer);
    if (size > CountedBuffer::maxSize) return false;
    // Rounds up to an even length, because the block consists of 16-bit words.
    const std::size_t length = (size + sizeof(WORD) + 1) & ~std::size_t{1};
    buffer.block_.reset(static_cast<BYTE*>(std::calloc(length, 1)));
    if (!buffer) return false;
    const auto stored = static_cast<WORD>(size);
    std::memcpy(buffer.block_.get(), &stored, sizeof stored);
    return true;
}

bool setCountedBufferText(CountedBuffer& buffer, TextView text) {
    const std::size_t bytes = text.size() * sizeof(char16_t);
    if (bytes + sizeof(char16_t) > CountedBuffer::maxSize) return false;
    if (!allocCountedBuffer(buffer, static_cast<DWORD>(bytes + sizeof(char16_t)))) return false;
    std::memcpy(buffer.data(), text.data(), bytes);
    return true;
}

void freeCountedBuffer(CountedBuffer& buffer) noexcept {
    buffer.block_.reset();
}

}  // namespace varnock
